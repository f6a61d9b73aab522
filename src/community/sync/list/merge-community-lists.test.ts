import fc from 'fast-check';
import { expect, test } from 'vitest';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import { freshCommunity } from '../channels/fresh-community.ts';
import { applyCommunityListAction } from './apply-list-action.ts';
import { bumpRevisions } from './bump-revisions.ts';
import { communityFromEntry, joinMaterialFromCommunity } from './join-material.ts';
import { holdsCommunity, isCommunityExcluded, joinedMsOf, liveCommunityEntries } from './live-entries.ts';
import { mergeCommunityLists } from './merge-community-lists.ts';
import { communityListFragments } from './pack-fragments.ts';
import type { ChannelKeyEntry, CommunityList, CommunityListAction, CommunityListEntry, JoinMaterial } from './types.ts';

const OWNER = 'a'.repeat(64) as Pubkey;
const material = joinMaterialFromCommunity(freshCommunity('Tavern', OWNER, ['wss://relay.example']).community);
const { community_id: ID } = material;
const hex = (number: number): string => number.toString(16).padStart(64, '0');

const listOf = (...entries: readonly CommunityListEntry[]): CommunityList => ({ entries, tombstones: [] });
const entryOf = (current: Partial<JoinMaterial> = {}, entry: Partial<CommunityListEntry> = {}): CommunityListEntry => {
  const joined = { ...material, ...current };
  return { community_id: ID, seed: joined, current: joined, added_at: 100, ...entry };
};
const channel = (epoch: number, key: number, more: Partial<ChannelKeyEntry> = {}): ChannelKeyEntry => ({
  id: hex(1),
  name: 'staff',
  epoch,
  key: hex(key),
  ...more,
});
const merged = (a: CommunityListEntry, b: CommunityListEntry) => {
  const [entry] = mergeCommunityLists(listOf(a), listOf(b)).entries;
  // In every case, the order of the two lists must not matter.
  expect(mergeCommunityLists(listOf(b), listOf(a)).entries).toEqual([entry]);
  return entry!;
};

/** Any list that a device may have: with keys of any epochs, and without some that others have. */
const anyList = () => {
  // Few distinct values, so that the lists disagree about the same channels and epochs. No key is used for two epochs.
  const keyOfEpoch = fc
    .record({ epoch: fc.nat({ max: 3 }), fork: fc.nat({ max: 1 }) })
    .map(({ epoch, fork }) => ({ epoch, key: hex(epoch * 2 + fork) }));
  const channelKey = fc
    .record({ id: fc.constantFrom(hex(1), hex(2)), own: keyOfEpoch, priors: fc.array(keyOfEpoch) })
    .map(({ id, own, priors }) => ({ id, name: id.slice(-1), ...own, priors }));
  const joined = fc
    .record({
      root: keyOfEpoch,
      held_roots: fc.array(keyOfEpoch),
      channels: fc.uniqueArray(channelKey, { selector: ({ id }) => id }),
      rev: fc.integer({ min: 1, max: 3 }),
      relays: fc.subarray(['wss://one.example', 'wss://two.example']),
    })
    .map(({ root, ...more }) => ({ ...material, ...more, root_epoch: root.epoch, community_root: root.key }));
  const entry = fc
    .record({
      community_id: fc.constant(ID),
      current: joined,
      seed: joined,
      added_at: fc.nat({ max: 3 }),
      excluded_at_epoch: fc.nat({ max: 3 }),
      rekeyed: fc.option(fc.record({ rekeyed_at: fc.nat({ max: 3 }), chosen_at: fc.nat({ max: 3 }) })),
    })
    .map(({ rekeyed, ...more }) => ({ ...more, ...rekeyed }));
  const tombstone = fc.record({ community_id: fc.constant(ID), removed_at: fc.nat({ max: 3 }) });
  return fc.record({ entries: fc.array(entry, { maxLength: 1 }), tombstones: fc.array(tombstone, { maxLength: 1 }) });
};

/** Every key in a list, with its epoch. */
function keysIn({ entries }: CommunityList): Set<string> {
  const materials = entries.flatMap(({ current, seed }) => [current, seed ?? current]);
  return new Set(
    materials.flatMap(({ channels, community_root, held_roots = [], root_epoch }) => [
      `root ${root_epoch} ${community_root}`,
      ...held_roots.map(({ epoch, key }) => `root ${epoch} ${key}`),
      ...channels.flatMap(({ epoch, id, key, priors = [] }) =>
        [{ epoch, key }, ...priors].map((each) => `${id} ${each.epoch} ${each.key}`),
      ),
    ]),
  );
}

/** Everything that the app derives from a list. */
const meaningOf = (list: CommunityList) => ({
  communities: list.entries.map((entry) => communityFromEntry(entry)),
  excluded: list.entries.map(isCommunityExcluded),
  live: liveCommunityEntries(list).length,
  tombstones: list.tombstones,
  keys: keysIn(list),
});

test('mergeCommunityLists gives the same result in any order, and keeps all keys', () => {
  fc.assert(
    fc.property(anyList(), anyList(), anyList(), (a, b, c) => {
      const all = mergeCommunityLists(mergeCommunityLists(a, b), c);
      expect(meaningOf(mergeCommunityLists(a, mergeCommunityLists(b, c)))).toEqual(meaningOf(all));
      expect(meaningOf(mergeCommunityLists(c, mergeCommunityLists(b, a)))).toEqual(meaningOf(all));
      expect(keysIn(all)).toEqual(new Set([a, b, c].flatMap((list) => [...keysIn(list)])));
      // A list that has merged everything stays the same, or devices would send each other new editions for ever.
      const settled = mergeCommunityLists(all, all);
      expect(mergeCommunityLists(settled, settled)).toEqual(settled);
      expect(bumpRevisions(settled, settled)).toEqual(settled);
    }),
    { numRuns: 200 },
  );
});

test('rejoining by an invite keeps the roots of earlier epochs', () => {
  const old = entryOf({
    root_epoch: 3,
    community_root: hex(3),
    held_roots: [{ epoch: 2, key: hex(2), retired_at: 50 }],
  });
  const entry = merged(old, entryOf({ root_epoch: 4, community_root: hex(4) }, { added_at: 200 }));
  expect(entry).toMatchObject({ added_at: 200, seed: { root_epoch: 3 }, current: { root_epoch: 4 } });
  expect(communityFromEntry(entry)?.heldRoots).toMatchObject([
    { epoch: 4n },
    { epoch: 3n },
    { epoch: 2n, retiredAt: 50 },
  ]);
});

test('staff keep the control root if another device has newer join material without it', () => {
  const { control_root: controlRoot, ...withoutIt } = material;
  const other = { ...entryOf(), seed: { ...withoutIt, rev: 5 }, current: { ...withoutIt, rev: 5 } };
  expect(merged(entryOf(), other).current).toMatchObject({ control_root: controlRoot, rev: 5 });
});

test.each([
  [
    'an older epoch becomes a prior key',
    [channel(2, 7)],
    [channel(3, 5)],
    channel(3, 5, { priors: [{ epoch: 2, key: hex(7) }] }),
  ],
  [
    'of two keys with the same epoch, the smaller one becomes current',
    [channel(2, 7)],
    [channel(2, 5)],
    channel(2, 5, { priors: [{ epoch: 2, key: hex(7) }] }),
  ],
  [
    'a retired key does not become current again',
    [channel(2, 5)],
    [channel(2, 7, { priors: [{ epoch: 2, key: hex(5), retired_at: 1 }] })],
    channel(2, 7, { priors: [{ epoch: 2, key: hex(5), retired_at: 1 }] }),
  ],
  ['an entry without a key replaces no key', [channel(2, 7)], [channel(3, 0, { key: undefined })], channel(2, 7)],
])('merged channel keys: %s', (_, first, second, expected) => {
  expect(merged(entryOf({ channels: first }), entryOf({ channels: second })).current.channels).toEqual([expected]);
});

test('a channel that the account was removed from stays removed, although another device has its key', () => {
  const cut = applyCommunityListAction(listOf(entryOf({ channels: [channel(2, 7)] })), {
    type: 'refresh-channels',
    communityId: ID,
    channels: [],
    cuts: [{ id: hex(1), epoch: 3 }],
  });
  expect(merged(cut.entries[0]!, entryOf({ channels: [channel(2, 7)] })).current.channels).toEqual([]);
  expect(merged(cut.entries[0]!, entryOf({ channels: [channel(3, 8)] })).current.channels).toHaveLength(1);
});

test.each([
  [99, true],
  [100, false],
])('removed at %i, a community that was added at 100 counts as joined: %s', (removedAt, isHeld) => {
  const list = applyCommunityListAction(listOf(entryOf()), { type: 'remove', communityId: ID, removedAt });
  expect(holdsCommunity(list, ID)).toBe(isHeld);
});

test('the join date survives new keys, and changes only when the account leaves and rejoins', () => {
  const former = entryOf();
  const steps: readonly [CommunityListAction, atMs: number][] = [
    [{ type: 'refresh-current', current: { ...material, root_epoch: 1, community_root: hex(9) } }, 500],
    [{ type: 'add', entry: entryOf({}, { added_at: 600 }) }, 600],
    [{ type: 'remove', communityId: ID }, 700],
    [{ type: 'add', entry: entryOf({}, { added_at: 800 }) }, 800],
  ];
  let list = listOf(former);
  const joinedMs = steps.map(([action, atMs]) => {
    list = applyCommunityListAction(list, action, atMs);
    return joinedMsOf(merged(list.entries[0]!, former));
  });
  expect(joinedMs).toEqual([100, 100, 100, 800]);
});

const rekey = (list: CommunityList, atMs: number, rootEpoch = 1) => {
  const current = { ...material, root_epoch: rootEpoch, community_root: hex(9) };
  return applyCommunityListAction(list, { type: 'refresh-current', current }, atMs);
};
const leave = (list: CommunityList, atMs: number, removedBy?: 'kick') =>
  applyCommunityListAction(list, { type: 'remove', communityId: ID, removedAt: atMs, removedBy });
/** Another program sets `added_at` when the user joins again, and copies all fields that it doesn't know. */
const joinElsewhere = ({ entries, tombstones }: CommunityList, atMs: number): CommunityList => ({
  entries: entries.map((entry) => ({ ...entry, added_at: atMs })),
  tombstones,
});

test.each<[string, (joined: CommunityList) => readonly CommunityList[], boolean]>([
  [
    'false if the member left before another device received new keys',
    (joined) => [leave(joined, 200), rekey(joined, 500)],
    false,
  ],
  [
    'true if the member was kicked before another device received new keys',
    (joined) => [leave(joined, 200, 'kick'), rekey(joined, 500)],
    true,
  ],
  [
    'true if the member left and rejoined in another app',
    (joined) => [joinElsewhere(leave(rekey(joined, 150), 200), 300)],
    true,
  ],
  [
    'true if the member rejoined in another app and then received new keys',
    (joined) => [rekey(joinElsewhere(leave(rekey(joined, 150), 200), 300), 500, 2)],
    true,
  ],
  [
    'true if the member rejoined in another app while a third device received new keys',
    (joined) => [joinElsewhere(leave(rekey(joined, 150), 200), 300), rekey(joined, 500)],
    true,
  ],
])('holdsCommunity is %s', (_, devices, isHeld) => {
  const lists = devices(listOf(entryOf()));
  for (const order of [lists, lists.toReversed()]) {
    const list = order.reduce(mergeCommunityLists);
    expect(holdsCommunity(list, ID)).toBe(isHeld);
    // Versions that only compare `added_at` must agree, or both would rewrite the list for ever.
    const [fragment] = communityListFragments(list);
    const [removal] = fragment!.tombstones;
    expect(removal!.removed_at < list.entries[0]!.added_at).toBe(isHeld);
  }
});

test('declining an invite does not leave a community that was joined on another device', () => {
  const refusal = { type: 'remove', communityId: ID, unlessJoined: true } as const;
  expect(holdsCommunity(applyCommunityListAction(listOf(entryOf()), refusal), ID)).toBe(true);
  const left = { entries: [], tombstones: [{ community_id: ID, removed_at: 5 }] };
  expect(applyCommunityListAction(left, refusal, 9).tombstones).toEqual([{ community_id: ID, removed_at: 9 }]);
});

const changed = (entry: CommunityListEntry, action: CommunityListAction) =>
  applyCommunityListAction(listOf(entry), action, 500).entries[0]!;

test('an excluded member who receives the new root is a member again', () => {
  const removed = { type: 'exclude', communityId: ID, epoch: 1 } as const;
  const excluded = changed(entryOf(), removed);
  expect(excluded.excluded_at_epoch).toBe(1);
  expect(changed(entryOf({ root_epoch: 2 }), removed).excluded_at_epoch).toBeUndefined();

  const current = { ...material, root_epoch: 1, community_root: hex(9) };
  const back = changed(excluded, { type: 'refresh-current', current });
  expect(back).toMatchObject({ added_at: 500, current: { held_roots: [{ epoch: 0, key: material.community_root }] } });
  expect(back.excluded_at_epoch).toBeUndefined();
});

test.each([
  ['does not restore it', {}, false],
  ['restores it if the account had been excluded', { excluded_at_epoch: 1 }, true],
])('a new root for a community that was left %s', (_, entry, isBack) => {
  const left = applyCommunityListAction(listOf(entryOf({}, entry)), {
    type: 'remove',
    communityId: ID,
    removedAt: 200,
  });
  const current = { ...material, root_epoch: 1, community_root: hex(9) };
  const list = applyCommunityListAction(left, { type: 'refresh-current', current }, 500);
  expect(holdsCommunity(list, ID)).toBe(isBack);
});

test('a newer channel key replaces the current one and keeps its name; an older one is ignored', () => {
  const entry = entryOf({ channels: [channel(2, 7)] });
  const deliver = (delivered: ChannelKeyEntry) =>
    changed(entry, { type: 'refresh-channels', communityId: ID, channels: [delivered], upsert: true }).current.channels;
  expect(deliver(channel(3, 8, { name: '' }))).toEqual([channel(3, 8, { priors: [{ epoch: 2, key: hex(7) }] })]);
  expect(deliver(channel(1, 6))).toEqual([channel(2, 7)]);
});

test('a change gets a revision above the published one, so that it wins on other devices', () => {
  const published = listOf(entryOf({ rev: 4, relays: ['wss://a.example'] }));
  const action = { type: 'refresh-relays', communityId: ID, relays: ['wss://b.example'] } as const;
  const list = bumpRevisions(published, applyCommunityListAction(published, action));
  expect(list.entries[0]).toMatchObject({ current: { rev: 5 }, seed: { rev: 5 } });
  expect(merged(published.entries[0]!, list.entries[0]!).current.relays).toEqual(['wss://b.example']);
  expect(bumpRevisions(published, published).entries[0]).toBe(published.entries[0]);
});
