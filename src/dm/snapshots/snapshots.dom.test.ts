import 'fake-indexeddb/auto';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import { resetKvPrefixMaps } from '#src/core/store/kv-prefix-map.ts';
import { getLocalDb } from '#src/core/store/local-db.ts';
import { buildRoutePath } from '#src/shell/routes/route-path.ts';
import { decodeConversationRoute, joinPeerKey } from '../conversation-key.ts';
import {
  chatSnapshotKey,
  purgeAuthorFromChatSnapshots,
  readChatSnapshot,
  writeChatSnapshot,
} from './chat-snapshots.ts';
import { dmListSnapshots, readDmListSnapshot, scrubDmListPreviews, writeDmListSnapshot } from './list-snapshot.ts';
import { snapshotsReady, startSnapshots } from './snapshots-ready.ts';

const NOW = 1_800_000_000;
const [ANA, BO] = ['a1', 'b2'].map((start) => start.padEnd(64, '0')) as [Pubkey, Pubkey];

beforeEach(() => {
  localStorage.clear();
  vi.useFakeTimers({ toFake: ['Date'], now: NOW * 1000 });
});
afterEach(() => void vi.useRealTimers());

const row = { peer: ANA, createdAt: NOW, author: ANA, mine: false, preview: 'hi', emojiTags: [['emoji', 'x', 'y']] };

test('the list snapshot has no previews of expired messages and blocked users', async () => {
  const { emojiTags: _, preview: __, ...silent } = row;
  writeDmListSnapshot(BO, [row, { ...row, expiresAt: NOW }, ...Array.from({ length: 148 }, () => row)]);
  expect(readDmListSnapshot(BO)).toHaveLength(100);
  expect(readDmListSnapshot(BO)?.slice(0, 2)).toEqual([row, { ...silent, expiresAt: NOW }]);
  await scrubDmListPreviews(ANA);
  expect(readDmListSnapshot(BO)?.[0]).toEqual(silent);
  dmListSnapshots.set(ANA, [{ ...row, emojiTags: [[5]] }, row] as never);
  expect(readDmListSnapshot(ANA)).toEqual([row]);
});

test('chat snapshots keep the last 30 messages of the last 16 chats', async () => {
  const keys = Array.from({ length: 17 }, (_, at) => chatSnapshotKey.dm(BO, `${at}` as Pubkey));
  const rows = Array.from({ length: 45 }, (_, at) => ({ id: `${at}`, pubkey: ANA, sent: 5n }));
  for (const [at, key] of keys.entries()) {
    vi.setSystemTime(NOW * 1000 + at);
    writeChatSnapshot(key, rows);
  }
  expect(readChatSnapshot(keys[0])).toBeUndefined();
  expect(readChatSnapshot(keys[16])).toEqual(rows.slice(-30));
  writeChatSnapshot(keys[0], [{ pubkey: BO }]);
  await purgeAuthorFromChatSnapshots(ANA);
  expect(keys.filter((key) => readChatSnapshot(key))).toEqual([keys[0]]);
});

test('chat snapshots are loaded after a restart, and are not in localStorage', async () => {
  localStorage.setItem('ostrel:snap:v1:dm17:someone', 'a secret');
  const key = chatSnapshotKey.dm(BO, ANA);
  writeChatSnapshot(key, [{ content: 'a secret' }]);
  await getLocalDb().kv.get('anything'); // The write is finished.
  resetKvPrefixMaps();
  expect(readChatSnapshot(key)).toBeUndefined();
  startSnapshots();
  await snapshotsReady();
  expect(readChatSnapshot(key)).toEqual([{ content: 'a secret' }]);
  expect(JSON.stringify(Object.entries(localStorage))).not.toContain('secret');
});

test('decodeConversationRoute accepts the members in any format and order', () => {
  const key = joinPeerKey([ANA, BO]);
  const [ana, bo] = buildRoutePath({ kind: 'dm', peer: key }).slice('/dm/'.length).split(',');
  expect(ana).toMatch(/^npub1/);
  expect(decodeConversationRoute(`${bo},,${ANA.toUpperCase()},${bo}`)).toBe(key);
  expect([`${ana},${bo}`, `${ana}`].map((text) => decodeConversationRoute(text, ANA as Pubkey))).toEqual([BO, ANA]);
  expect([',', `${ana},nobody`].map((text) => decodeConversationRoute(text))).toEqual([undefined, undefined]);
});
