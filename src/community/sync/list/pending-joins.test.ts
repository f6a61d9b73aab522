import 'fake-indexeddb/auto';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import { getLocalDb } from '#src/core/store/local-db.ts';
import { freshCommunity } from '../channels/fresh-community.ts';
import { joinMaterialFromCommunity } from './join-material.ts';
import {
  addPendingJoin,
  claimJoinAttempt,
  countPendingJoinAttempt,
  dropPendingJoin,
  hasExpiredPendingJoins,
  getPendingJoin,
  loadPendingJoins,
  pendingJoinsOf,
  releaseJoinAttempt,
  resetPendingJoins,
  takeExpiredPendingJoins,
} from './pending-joins.ts';

const ALICE = 'a'.repeat(64) as Pubkey;
const BOB = 'b'.repeat(64) as Pubkey;
const WEEK_MS = 604_800_000;

function newEntry() {
  const current = joinMaterialFromCommunity(freshCommunity('Tavern', ALICE, []).community);
  return { community_id: current.community_id, seed: current, current, added_at: 1 };
}
const reload = async (viewer = ALICE) => {
  resetPendingJoins();
  await loadPendingJoins(viewer);
  return pendingJoinsOf(viewer).map(({ community_id }) => community_id);
};

beforeEach(() => vi.useFakeTimers({ toFake: ['Date'] }));
afterEach(async () => {
  vi.useRealTimers();
  resetPendingJoins();
  for (const { key } of await getLocalDb().kv.list({ prefix: '' })) await getLocalDb().kv.delete(key);
});

test('pending joins survive a reload in encrypted form until they are dropped', async () => {
  const [first, second] = [newEntry(), newEntry()];
  await addPendingJoin(ALICE, first);
  resetPendingJoins();
  await addPendingJoin(ALICE, second);
  expect(await reload(BOB)).toEqual([]);
  expect(await reload()).toEqual([first.community_id, second.community_id]);
  expect(JSON.stringify(await getLocalDb().kv.list({ prefix: '' }))).not.toContain(first.current.community_root);
  await dropPendingJoin(ALICE, first.community_id);
  expect(await reload()).toEqual([second.community_id]);
});

test('a pending join expires after a week', async () => {
  const entry = newEntry();
  await addPendingJoin(ALICE, entry);
  vi.setSystemTime(Date.now() + WEEK_MS);
  expect(await reload()).toHaveLength(1);
  expect(hasExpiredPendingJoins(ALICE)).toBe(false);
  vi.setSystemTime(Date.now() + 1);
  expect(await reload()).toEqual([]);
  expect(hasExpiredPendingJoins(ALICE)).toBe(true);
  expect(takeExpiredPendingJoins(ALICE)).toMatchObject([{ community_id: entry.community_id }]);
  expect(takeExpiredPendingJoins(ALICE)).toEqual([]);
  expect(await reload()).toEqual([]);
  expect(takeExpiredPendingJoins(ALICE)).toEqual([]);
});

test('a pending join is dropped after 25 attempts, of which only one runs at a time', async () => {
  const { community_id: id, ...entry } = newEntry();
  await addPendingJoin(ALICE, { ...entry, community_id: id });
  expect([claimJoinAttempt(ALICE, id), claimJoinAttempt(ALICE, id)]).toEqual([true, false]);
  releaseJoinAttempt(ALICE, id);
  expect(claimJoinAttempt(ALICE, id)).toBe(true);
  for (let attempt = 1; attempt < 25; attempt++) expect(await countPendingJoinAttempt(ALICE, id)).toBe(false);
  await reload();
  expect(await countPendingJoinAttempt(ALICE, id)).toBe(true);
  expect(getPendingJoin(ALICE, id)).toBeUndefined();
});

test('pending joins of two tabs are both kept, and shown in both tabs', async () => {
  const [here, there] = [newEntry(), newEntry()];
  vi.resetModules();
  const otherTab = await import('./pending-joins.ts');
  await Promise.all([loadPendingJoins(ALICE), otherTab.loadPendingJoins(ALICE)]);
  await addPendingJoin(ALICE, here);
  await otherTab.addPendingJoin(ALICE, there);
  const ids = [here, there].map(({ community_id }) => community_id).toSorted();
  const shown = () => pendingJoinsOf(ALICE).map(({ community_id }) => community_id);
  await expect.poll(() => shown().toSorted()).toEqual(ids);
  await otherTab.dropPendingJoin(ALICE, here.community_id);
  await expect.poll(shown).toEqual([there.community_id]);
  otherTab.resetPendingJoins();
});
