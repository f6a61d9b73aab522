import 'fake-indexeddb/auto';
import { QueryClient } from '@tanstack/react-query';
import { generateSecretKey, getPublicKey } from 'nostr-tools/pure';
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest';
import { WebSocket } from 'ws';
import { SecretKeySigner } from '#src/accounts/signers/secret-key-signer.ts';
import { signWithSecretKey } from '#src/accounts/signers/sign-with-secret-key.ts';
import { nowMs, nowSeconds } from '#src/core/clock.ts';
import { normalizeRelayList } from '#src/core/config/relay-url.ts';
import type { CommunityId, Pubkey } from '#src/core/contracts/ids.ts';
import type { KvEntry } from '#src/core/contracts/store.ts';
import { runExitResets } from '#src/core/exit-resets.ts';
import type { OpenSocket } from '#src/core/relay/relay-link.ts';
import { RoutedRelayPool } from '#src/core/relay/relay-pool.ts';
import { clearFoldCache } from '#src/core/store/fold-cache.ts';
import { getLocalDb } from '#src/core/store/local-db.ts';
import { startTestRelay, type TestRelay } from '../../../../test/network/relay.ts';
import { freshCommunity } from '../channels/fresh-community.ts';
import { bootCommunityList } from './boot-community-list.ts';
import { COMMUNITY_LIST_FRAGMENT_KIND } from './list-access.ts';
import { serializeFragment } from './fragment-text.ts';
import { communityFromEntry, joinMaterialFromCommunity } from './join-material.ts';
import { getListData, type ListAccess, setListData } from './list-access.ts';
import { EMPTY_LIST, liveCommunityEntries } from './live-entries.ts';
import { mergeCommunityLists } from './merge-community-lists.ts';
import { mutateCommunityList } from './mutate-community-list.ts';
import { communityListFragments } from './pack-fragments.ts';
import { removeCommunityLocally } from './remove-community-locally.ts';
import { RETIRED_COMMUNITY_LIST_KIND } from './retired-list.ts';
import { readSettledList } from './settled-list.ts';
import { syncCommunityList } from './sync-community-list.ts';
import type { CommunityList, CommunityListEntry, CommunityListFragment, RetiredKey } from './types.ts';

const NAMES = vi.hoisted(() => {
  const names = ['wss://one.example', 'wss://two.example'];
  Object.assign(globalThis, { ENV: { RELAYS: names.join(','), OSTREL_COMMUNITY_ID: '' } });
  return names;
});

const sk = generateSecretKey();
const pubkey = getPublicKey(sk) as Pubkey;
const user = { method: 'nsec', pubkey, signer: new SecretKeySigner(sk) } as const;
const hex = (number: number): string => number.toString(16).padStart(64, '0');
const retiredKeys = (count: number): RetiredKey[] =>
  Array.from({ length: count }, (_, index) => ({ epoch: count - index, key: hex(count - index) }));

let relays: [TestRelay, TestRelay];
let device: ListAccess;
const pools: RoutedRelayPool[] = [];

/** Starts the app on a device whose database holds these entries. */
async function openDevice(stored: readonly KvEntry[] = []): Promise<ListAccess> {
  const { kv } = getLocalDb();
  await runExitResets();
  clearFoldCache();
  for (const { key } of await kv.list({ prefix: '' })) await kv.delete(key);
  for (const { key, value } of stored) await kv.set(key, value);
  const sets = { poolReadRelays: [], preferredReadRelays: [], poolWriteRelays: [], poolSearchRelays: [] };
  const openSocket = ((url) => new WebSocket(relays[url.includes('one') ? 0 : 1].url)) as OpenSocket;
  const pool = new RoutedRelayPool({ relaySets: sets }, openSocket);
  pools.push(pool);
  device = { pool, user, queryClient: new QueryClient(), relays: normalizeRelayList(NAMES) };
  return device;
}
const storedNow = () => getLocalDb().kv.list({ prefix: '' });

function newEntry(keyCount = 2): CommunityListEntry {
  const { community } = freshCommunity('Tavern', pubkey, ['wss://relay.example']);
  const channel = { id: hex(1), name: 'staff', epoch: 9, key: hex(99), priors: retiredKeys(2) };
  const current = { ...joinMaterialFromCommunity(community), root_epoch: 900, channels: [channel] };
  const material = { ...current, held_roots: retiredKeys(keyCount) };
  return { community_id: community.idHex, seed: material, current: material, added_at: nowMs() };
}
const join = (entry: CommunityListEntry, replay = false) => mutateCommunityList(device, { type: 'add', entry, replay });
const sync = async () => {
  const data = await syncCommunityList(device);
  setListData(device, data);
  return data;
};
const idsIn = (list: CommunityList | undefined) =>
  liveCommunityEntries(list ?? EMPTY_LIST).map(({ community_id }) => community_id);
const sortedIds = (...entries: CommunityListEntry[]) => entries.map(({ community_id }) => community_id).toSorted();
/** The indexes of the list fragments that this relay has received. */
const sentTo = (relay: TestRelay) =>
  relay.received.flatMap(([type, event]) =>
    type === 'EVENT' ? [(event as { tags: string[][] }).tags.find(([name]) => name === 'd')?.[1]] : [],
  );

async function fragmentEvent(index: number, fragment: CommunityListFragment | string, createdAt = nowSeconds() - 60) {
  const text = typeof fragment === 'string' ? fragment : serializeFragment(fragment);
  const content = await user.signer.nip44.encrypt(pubkey, text);
  const template = { kind: COMMUNITY_LIST_FRAGMENT_KIND, tags: [['d', `${index}`]], content, created_at: createdAt };
  return signWithSecretKey(template, sk, pubkey);
}
const eventsOf = (list: CommunityList) =>
  Promise.all(communityListFragments(list).map((fragment, index) => fragmentEvent(index, fragment)));

const timeout = AbortSignal.timeout.bind(AbortSignal);
beforeEach(async () => {
  // Shortens the timeouts of eight seconds.
  vi.spyOn(AbortSignal, 'timeout').mockImplementation((ms) => timeout(ms / 20));
  relays = [await startTestRelay(), await startTestRelay()];
  await openDevice();
});
afterEach(async () => {
  vi.restoreAllMocks();
  await Promise.all(pools.splice(0).map((pool) => pool.close()));
  await Promise.all(relays.map((relay) => relay.close()));
});

test('a new device receives all communities with their keys, and stores them encrypted', async () => {
  const entry = newEntry();
  await join(entry);
  for (let visit = 0; visit < 2; visit++) {
    const stored = JSON.stringify(await storedNow());
    expect(stored).toContain('tavrine2-list:');
    for (const key of [entry.current.community_root, hex(99), hex(1)]) expect(stored).not.toContain(key);
    await openDevice();
    const { list } = await sync();
    expect(list.entries.map((joined) => communityFromEntry(joined))).toEqual([communityFromEntry(entry)]);
  }
});

test.each([
  ['do not restore it', false],
  ['restore it if the account had been excluded', true],
])('new keys for a community that was left on another device %s', async (_, isExcluded) => {
  const entry = newEntry();
  const communityId = entry.community_id as CommunityId;
  await join(entry);
  if (isExcluded) await mutateCommunityList(device, { type: 'exclude', communityId, epoch: 901 });
  const stored = await storedNow();
  await openDevice();
  await mutateCommunityList(device, { type: 'remove', communityId });
  await openDevice(stored);
  await bootCommunityList(device);
  const current = { ...entry.current, root_epoch: 901, community_root: hex(901) };
  const left = isExcluded ? [communityId] : [];
  expect(idsIn(await mutateCommunityList(device, { type: 'refresh-current', current }))).toEqual(left);
  await openDevice();
  expect(idsIn((await sync()).list)).toEqual(left);
});

test('joins on two devices are merged, and shown before the relays answer', async () => {
  const [first, second, third] = [newEntry(), newEntry(), newEntry()];
  await join(first);
  const stored = await storedNow();
  await openDevice();
  await join(second);
  await openDevice(stored);
  await bootCommunityList(device);
  expect(idsIn(getListData(device)?.list)).toEqual(sortedIds(first));
  expect(idsIn(await join(third))).toEqual(sortedIds(first, second, third));
  await openDevice();
  const data = await sync();
  expect(idsIn(data.list)).toEqual(sortedIds(first, second, third));
  // All relays agree, so nothing more is sent.
  expect(data.repairPending).toBe(false);
});

describe('an unchanged list', () => {
  let entry: CommunityListEntry;
  beforeEach(async () => {
    entry = newEntry();
    await join(entry);
    await sync();
    await openDevice(await storedNow());
    await bootCommunityList(device);
  });

  test('is not decrypted again, even if a relay is down', async () => {
    const decrypt = vi.spyOn(user.signer.nip44, 'decrypt');
    expect(await readSettledList(device)).toMatchObject({ list: { entries: [entry] }, repairPending: false });
    // The next visit.
    await openDevice(await storedNow());
    await bootCommunityList(device);
    relays[1].script({ closeRequests: 'busy' });
    expect(await readSettledList(device)).toMatchObject({ list: { entries: [entry] }, repairPending: true });
    expect(decrypt).not.toHaveBeenCalled();
  });

  test.each<[string, () => unknown]>([
    ['a relay has lost it', () => relays[1].clear()],
    [
      'another device has published a new edition',
      async () =>
        relays[0].add(await fragmentEvent(0, { frags: 1, entries: [newEntry()], tombstones: [] }, nowSeconds() + 5)),
    ],
    [
      'a community was left on this device',
      () => removeCommunityLocally(device.queryClient, pubkey, entry.community_id as CommunityId, nowMs()),
    ],
  ])('is read in full if %s', async (_, happens) => {
    await happens();
    expect(await readSettledList(device)).toBeUndefined();
  });

  test('is read in full if the device has received an edition that is missing on all relays', async () => {
    const heard = await fragmentEvent(0, { frags: 1, entries: [newEntry()], tombstones: [] }, nowSeconds() + 5);
    const listening = { ...device, localEvents: [heard] };
    expect(await readSettledList(listening)).toBeUndefined();
  });

  test('is not recorded as settled by a read during which a community was left', async () => {
    const { kv } = getLocalDb();
    const write = kv.set.bind(kv);
    const tombstone = { community_id: entry.community_id, removed_at: nowMs() + 1 };
    vi.spyOn(kv, 'set').mockImplementation((key, value) => {
      setListData(device, { list: { entries: [entry], tombstones: [tombstone] } });
      return write(key, value);
    });
    setListData(device, await syncCommunityList(device));
    expect(idsIn(getListData(device)?.list)).toEqual([]);
    expect(await readSettledList(device)).toBeUndefined();
  });
});

test('a new device shows the list while another relay is silent', async () => {
  const entry = newEntry();
  await join(entry);
  await openDevice();
  relays[0].script({ silent: true });
  let isRead = false;
  const reading = syncCommunityList(device).then(() => (isRead = true));
  await vi.waitFor(() => expect(idsIn(getListData(device)?.list)).toEqual([entry.community_id]));
  expect(isRead).toBe(false);
  await reading;
});

describe('a list is not published if', () => {
  test.each<[string, RegExp, () => void | Promise<void>]>([
    [
      'a fragment cannot be parsed',
      /Couldn't read/,
      async () => relays[0].add(await fragmentEvent(0, '{"frags":-1}', nowSeconds() + 5)),
    ],
    ['no relay answers', /didn't send/, () => relays.forEach((relay) => relay.script({ closeRequests: 'busy' }))],
    [
      'a fragment is missing',
      /1 of 2 parts/,
      async () => relays[0].add(await fragmentEvent(0, { frags: 2, entries: [], tombstones: [] }, nowSeconds() + 5)),
    ],
    ['the relays have lost it', /No relay has/, () => relays.forEach((relay) => relay.clear())],
  ])('%s', async (_, message, happens) => {
    vi.spyOn(console, 'error').mockReturnValue();
    await join(newEntry());
    await happens();
    const before = relays.map(sentTo);
    await expect(join(newEntry())).rejects.toThrow(message);
    await sync();
    expect(relays.map(sentTo)).toEqual(before);
    expect(getListData(device)?.list.entries).toHaveLength(1);
  });
});

test('a relay receives its missing fragment once, and the other relays receive nothing', async () => {
  const list = mergeCommunityLists(EMPTY_LIST, { entries: [newEntry(200), newEntry(200)], tombstones: [] });
  const events = await eventsOf(list);
  expect(events).toHaveLength(2);
  relays[0].add(...events);
  relays[1].add(events[0]!);
  expect(await sync()).toMatchObject({ repairPending: true });
  expect(relays.map(sentTo)).toEqual([[], ['1']]);
  // The relay accepts the fragment and loses it again. Repairs must not go on for ever.
  relays[1].clear();
  expect(await sync()).toMatchObject({ repairPending: true });
  expect(relays.map(sentTo)).toEqual([[], ['1']]);
});

test.each([
  ['is kept for a day', 80_000, []],
  ['is split again after a day', 90_000, ['1', '0']],
])('a list that another version has split into other fragments %s', async (_, ageSecs, sent) => {
  const list = mergeCommunityLists(EMPTY_LIST, { entries: [newEntry(200), newEntry(200)], tombstones: [] });
  const whole = await fragmentEvent(0, { ...list, frags: 1 }, nowSeconds() - ageSecs);
  for (const relay of relays) relay.add(whole);
  expect(await sync()).toMatchObject({ repairPending: sent.length > 0 });
  expect(relays.map(sentTo)).toEqual([sent, sent]);
});

test('no edition is published while the current one is dated in the future', async () => {
  relays[0].add(
    await fragmentEvent(0, communityListFragments({ entries: [newEntry()], tombstones: [] })[0]!, nowSeconds() + 50),
  );
  expect(await sync()).toMatchObject({ repairPending: true, list: { entries: [{}] } });
  expect(relays.map(sentTo)).toEqual([[], []]);
});

test('a relay that refuses future dates gets the changes of a list that is dated a year ahead', async () => {
  const [first, second] = [newEntry(), newEntry()];
  const [fragment] = communityListFragments({ entries: [first], tombstones: [] });
  relays[0].add(await fragmentEvent(0, fragment!, nowSeconds() + 31_536_000));
  relays[1].script({
    refuseEvents: (event) => (event.created_at > nowSeconds() + 900 ? 'invalid: too new' : undefined),
  });
  await sync();
  await join(second);
  relays[0].clear();
  await openDevice();
  expect(idsIn((await sync()).list).toSorted()).toEqual(sortedIds(first, second));
});

test('a list that only this device has is published once the relays report that they have none', async () => {
  setListData(device, { list: { entries: [newEntry()], tombstones: [] } });
  relays[1].script({ down: true });
  relays[0].script({ closeRequests: 'busy' });
  await sync();
  expect(relays.map(sentTo)).toEqual([[], []]);
  relays.forEach((relay) => relay.script());
  await sync();
  expect(relays.map(sentTo)).toEqual([['0'], ['0']]);
  relays.forEach((relay) => relay.clear());
  expect((await sync()).list.entries).toHaveLength(1);
  expect(relays.map(sentTo)).toEqual([['0'], ['0']]);
});

test('a community that was left during a read stays left, also if its join is retried', async () => {
  const entry = newEntry();
  await join(entry);
  const reading = syncCommunityList(device);
  await removeCommunityLocally(device.queryClient, pubkey, entry.community_id as CommunityId, nowMs() + 1);
  const data = await reading;
  expect(idsIn(data.list)).toEqual([]);
  setListData(device, data);
  const before = relays.map(sentTo);
  expect(idsIn(await join(entry, true))).toEqual([]);
  expect(relays.map(sentTo)).toEqual(before);
});

test('the list of earlier builds is imported once, without its invalid entries', async () => {
  const entry = newEntry();
  const content = await user.signer.nip44.encrypt(pubkey, JSON.stringify({ entries: [entry, { community_id: 'x' }] }));
  const template = { kind: RETIRED_COMMUNITY_LIST_KIND, tags: [], content, created_at: 1 };
  relays[0].add(signWithSecretKey(template, sk, pubkey));
  // One of the relays that earlier builds used doesn't answer, so the next sync has to ask again.
  relays[1].script({ closeRequests: 'busy' });
  await sync();
  relays[1].script();
  expect(idsIn((await sync()).list)).toEqual(sortedIds(entry));
  const asked = () => relays[0].received.filter((frame) => JSON.stringify(frame).includes('13302')).length;
  const before = asked();
  await sync();
  expect(asked()).toBe(before);
});
