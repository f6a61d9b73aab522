import 'fake-indexeddb/auto';
import { finalizeEvent, generateSecretKey, getPublicKey } from 'nostr-tools/pure';
import { beforeEach, expect, test, vi } from 'vitest';
import type { NostrEvent } from '../contracts/events.ts';
import { blocklistHash, type BlocklistScope } from './blocklist-entry.ts';

const operator = generateSecretKey();
const [ANA, COMMUNITY] = ['a1'.repeat(32), 'c1'.repeat(32)];

let blocklist: typeof import('./blocklist.ts');
const query = vi.fn<(filters: unknown) => Promise<NostrEvent[]>>();
const pool = { group: () => ({ query }) } as unknown as Parameters<typeof blocklist.refreshBlocklist>[0];

/** A page that has just been loaded. */
async function startPage() {
  vi.resetModules();
  blocklist = await import('./blocklist.ts');
}

beforeEach(async () => {
  vi.stubGlobal('ENV', { BLOCKLIST_AUTHORS: getPublicKey(operator) });
  vi.useRealTimers();
  query.mockReset();
  await startPage();
  const { getLocalDb } = await import('../store/local-db.ts');
  await getLocalDb().kv.delete('blocklist:events');
});

function entry(scope: BlocklistScope, status: string, createdAt: number, changed: Record<string, string> = {}) {
  const tags = { d: blocklistHash(scope === 'user' ? ANA : COMMUNITY, scope), scope, v: '1', status, ...changed };
  return finalizeEvent({ kind: 37_307, created_at: createdAt, content: '', tags: Object.entries(tags) }, operator);
}

async function receive(...events: NostrEvent[]) {
  query.mockResolvedValueOnce(events);
  await blocklist.refreshBlocklist(pool, { force: true });
}

test('the newest entry applies, and of two with the same time the one with the lower id', async () => {
  await receive(entry('user', 'blocked', 10), entry('community', 'blocked', 10));
  expect([blocklist.isUserBlocked(ANA), blocklist.isCommunityBlocked(COMMUNITY.toUpperCase())]).toEqual([true, true]);
  expect(blocklist.isUserBlocked(ANA.toUpperCase())).toBe(false);
  await receive(entry('user', 'lifted', 9), entry('community', 'lifted', 11));
  expect([blocklist.isUserBlocked(ANA), blocklist.isCommunityBlocked(COMMUNITY)]).toEqual([true, false]);

  const tied = [entry('user', 'blocked', 20), entry('user', 'lifted', 20)];
  await receive(...tied);
  const [lower] = tied.sort((a, b) => (a.id < b.id ? -1 : 1));
  expect(blocklist.isUserBlocked(ANA)).toBe(lower?.tags.some(([, value]) => value === 'blocked'));
});

test.each<[string, () => NostrEvent]>([
  ['of another version', () => entry('user', 'blocked', 10, { v: '2' })],
  ['with an unknown scope', () => entry('user', 'blocked', 10, { scope: 'relay' })],
  ['with a truncated hash', () => entry('user', 'blocked', 10, { d: blocklistHash(ANA, 'user').slice(1) })],
  ['by another author', () => finalizeEvent({ ...entry('user', 'blocked', 10) }, generateSecretKey())],
  ['with an invalid signature', () => ({ ...structuredClone(entry('user', 'blocked', 10)), sig: '0'.repeat(128) })],
])('an entry %s does not block the user', async (_, forge) => {
  await receive(forge());
  expect(blocklist.isUserBlocked(ANA)).toBe(false);
});

test('refreshBlocklist requests the list every ten minutes, and stores it for the next visit', async () => {
  vi.useFakeTimers({ toFake: ['Date'] });
  query.mockRejectedValueOnce(new Error('offline'));
  await blocklist.refreshBlocklist(pool);
  query.mockResolvedValue([entry('user', 'blocked', 10)]);
  await Promise.all([blocklist.refreshBlocklist(pool), blocklist.refreshBlocklist(pool)]);
  await blocklist.refreshBlocklist(pool);
  expect(query).toHaveBeenCalledTimes(2);
  vi.setSystemTime(Date.now() + 600_000);
  await blocklist.refreshBlocklist(pool);
  expect(query).toHaveBeenCalledTimes(3);

  await startPage();
  query.mockReset().mockRejectedValue(new Error('offline'));
  await blocklist.refreshBlocklist(pool);
  expect(blocklist.isUserBlocked(ANA)).toBe(true);
});

test('checkUserBlocklist requests a user once in ten minutes, and retries after a failure', async () => {
  query.mockRejectedValueOnce(new Error('offline')).mockResolvedValue([]);
  for (let n = 0; n < 3; n++) await blocklist.checkUserBlocklist(pool, ANA);
  expect(query).toHaveBeenCalledTimes(2);
  expect(query).toHaveBeenLastCalledWith(
    [expect.objectContaining({ '#d': [blocklistHash(ANA, 'user')], limit: 10 })],
    expect.anything(),
  );
});

test('onBlockedUserSeen reports a blocked user once, and again after a later block', async () => {
  const seen: string[] = [];
  blocklist.onBlockedUserSeen((pubkey) => seen.push(pubkey));
  for (const [status, createdAt] of [
    ['blocked', 1],
    ['lifted', 2],
    ['blocked', 3],
  ] as const) {
    await receive(entry('user', status, createdAt));
    blocklist.isUserBlocked(ANA);
    blocklist.isUserBlocked(ANA);
    await Promise.resolve();
  }
  expect(seen).toEqual([ANA, ANA]);
  expect(blocklist.blockedUsersSeen()).toEqual([ANA]);
});

test('without operator keys, no blocklist is requested', async () => {
  vi.stubGlobal('ENV', { BLOCKLIST_AUTHORS: '' });
  await blocklist.refreshBlocklist(pool, { force: true });
  await blocklist.checkUserBlocklist(pool, ANA);
  expect(query).not.toHaveBeenCalled();
});
