import 'fake-indexeddb/auto';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { ChannelId, CommunityId, EventId, Pubkey } from '#src/core/contracts/ids.ts';
import type { NostrEvent } from '#src/core/contracts/events.ts';
import { resetKvPrefixMaps } from '#src/core/store/kv-prefix-map.ts';
import { getLocalDb } from '#src/core/store/local-db.ts';
import {
  failOutboxEntry,
  getOutboxEntry,
  outboxReady,
  patchOutboxEntry,
  pendingSendStates,
  putOutboxEntry,
  removeOutboxEntry,
  resetOutbox,
  settleOutboxEntries,
  subscribeOutbox,
  unsentOutboxRows,
} from './channel-outbox.ts';
import type { ChannelOutboxEntry } from './types.ts';

const viewer = 'a1'.repeat(32) as Pubkey;
const channelIdHex = 'c1'.repeat(32) as ChannelId;
const rumorId = 'e1'.repeat(32) as EventId;
const signing: ChannelOutboxEntry = {
  rumorId,
  viewer,
  communityIdHex: 'c0'.repeat(32) as CommunityId,
  channelIdHex,
  kind: 9,
  content: 'hello',
  tags: [['channel', channelIdHex]],
  ms: 1_700_000_000_123,
  createdAt: 1_700_000_000,
  epoch: '3',
  state: 'signing',
  relays: [],
  updatedAt: 0,
};
const wrap = { id: 'f1'.repeat(32) } as NostrEvent;

const stored = () => getLocalDb().kv.get(`t2out:${rumorId}`);
const shown = () => pendingSendStates(viewer, channelIdHex).get(rumorId);
/** Clears memory and keeps storage, like a reload. */
function reload() {
  resetKvPrefixMaps();
  resetOutbox();
}

beforeEach(async () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  await outboxReady();
});
afterEach(async () => {
  removeOutboxEntry(rumorId);
  await stored();
  reload();
  vi.useRealTimers();
});

test('a message is stored before it is signed, and not shown as pending if signing is fast', async () => {
  putOutboxEntry(signing);
  expect([shown(), await stored()]).toEqual([undefined, expect.objectContaining({ content: 'hello' })]);
  expect(unsentOutboxRows(viewer, channelIdHex)).toMatchObject([{ content: 'hello', epoch: 3n, wrapId: '' }]);
  putOutboxEntry({ ...signing, state: 'sending', wrap });
  vi.advanceTimersByTime(1000);
  expect([shown(), await stored()]).toEqual([undefined, expect.objectContaining({ state: 'sending' })]);
  expect(unsentOutboxRows(viewer, channelIdHex)).toHaveLength(1);
  removeOutboxEntry(rumorId);
  expect(unsentOutboxRows(viewer, channelIdHex)).toEqual([]);
});

test('a message that waits for its signer is pending, and failed after a reload', async () => {
  const states: unknown[] = [];
  subscribeOutbox(() => states.push(shown()));
  putOutboxEntry(signing);
  vi.advanceTimersByTime(300);
  expect(states.at(-1)).toBe('pending');
  expect(await stored()).toMatchObject({ state: 'signing' });
  reload();
  await outboxReady();
  expect(shown()).toBe('failed');
});

test.each<[string, () => void, boolean]>([
  ['removes a message that returns before a relay has accepted it', () => {}, false],
  [
    'keeps an accepted message until it has been verified',
    () => patchOutboxEntry(rumorId, { state: 'verifying', verifyAt: 5 }),
    true,
  ],
])('settleOutboxEntries %s', (_, before, isKept) => {
  putOutboxEntry({ ...signing, state: 'sending', wrap });
  before();
  settleOutboxEntries([rumorId]);
  expect(getOutboxEntry(rumorId) !== undefined).toBe(isKept);
});

test('a message is settled even if it returns from a relay before the outbox is loaded', async () => {
  putOutboxEntry({ ...signing, state: 'sending', wrap });
  await stored();
  reload();
  settleOutboxEntries([rumorId]);
  await outboxReady();
  expect(getOutboxEntry(rumorId)).toBeUndefined();
  expect(await stored()).toBeUndefined();
});

test('a message that no relay accepted is pending while the device is offline, otherwise failed', () => {
  putOutboxEntry({ ...signing, state: 'sending', wrap });
  failOutboxEntry(rumorId);
  expect(shown()).toBe('failed');
  vi.stubGlobal('navigator', { onLine: false });
  expect(shown()).toBe('pending');
  vi.unstubAllGlobals();
});

test('pendingSendStates returns the same map until a state changes', () => {
  putOutboxEntry({ ...signing, state: 'sending', wrap });
  const before = pendingSendStates(viewer, channelIdHex);
  patchOutboxEntry(rumorId, { acked: [] });
  expect(pendingSendStates(viewer, channelIdHex)).toBe(before);
  failOutboxEntry(rumorId);
  expect(pendingSendStates(viewer, channelIdHex)).toEqual(new Map([[rumorId, 'failed']]));
});
