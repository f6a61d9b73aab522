import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import { DM_LIST_SNAPSHOT_PREFIX } from '#src/core/names/storage-keys.ts';
import { decodeConversationRoute, encodeConversationRoute, joinPeerKey } from '../conversation-key.ts';
import {
  chatSnapshotKey,
  purgeAuthorFromChatSnapshots,
  readChatSnapshot,
  writeChatSnapshot,
} from './chat-snapshots.ts';
import { readDmListSnapshot, scrubDmListPreviews, writeDmListSnapshot } from './list-snapshot.ts';

const NOW = 1_800_000_000;
const [ANA, BO] = ['a1', 'b2'].map((start) => start.padEnd(64, '0')) as [Pubkey, Pubkey];

beforeEach(() => {
  localStorage.clear();
  vi.useFakeTimers({ toFake: ['Date'], now: NOW * 1000 });
});
afterEach(() => void vi.useRealTimers());

const row = { peer: ANA, createdAt: NOW, author: ANA, mine: false, preview: 'hi', emojiTags: [['emoji', 'x', 'y']] };

test('a list keeps its lines, but no words of expired messages and of blocked people', () => {
  const { emojiTags: _, preview: __, ...silent } = row;
  writeDmListSnapshot(BO, [row, { ...row, expiresAt: NOW }, ...Array.from({ length: 148 }, () => row)]);
  expect(readDmListSnapshot(BO)).toHaveLength(100);
  expect(readDmListSnapshot(BO)?.slice(0, 2)).toEqual([row, { ...silent, expiresAt: NOW }]);
  scrubDmListPreviews(ANA);
  expect(readDmListSnapshot(BO)?.[0]).toEqual(silent);
  localStorage.setItem(DM_LIST_SNAPSHOT_PREFIX + ANA, JSON.stringify([{ ...row, emojiTags: [[5]] }, row]));
  expect(readDmListSnapshot(ANA)).toEqual([row]);
});

test('the last rows of the last chats are kept', () => {
  const keys = Array.from({ length: 17 }, (_, at) => chatSnapshotKey.dm(BO, `${at}`));
  const rows = Array.from({ length: 45 }, (_, at) => ({ id: `${at}`, pubkey: ANA, sent: 5n }));
  for (const key of keys) writeChatSnapshot(key, rows);
  expect(readChatSnapshot(keys[0])).toBeUndefined();
  expect(readChatSnapshot(keys[16])).toEqual(rows.slice(-30));
  writeChatSnapshot(keys[0], [{ pubkey: BO }]);
  purgeAuthorFromChatSnapshots(ANA);
  expect(keys.filter((key) => readChatSnapshot(key))).toEqual([keys[0]]);
  localStorage.setItem(`ostrel:snap:v1:${keys[1]}`, '{');
  expect(readChatSnapshot(keys[1])).toBeUndefined();
});

test('the address of a conversation names its people in any form and order', () => {
  const key = joinPeerKey([ANA, BO]);
  const [ana, bo] = encodeConversationRoute(key).split(',');
  expect(ana).toMatch(/^npub1/);
  expect(decodeConversationRoute(`${bo},,${ANA.toUpperCase()},${bo}`)).toBe(key);
  expect([`${ana},${bo}`, `${ana}`].map((text) => decodeConversationRoute(text, ANA as Pubkey))).toEqual([BO, ANA]);
  expect([',', `${ana},nobody`].map((text) => decodeConversationRoute(text))).toEqual([undefined, undefined]);
});
