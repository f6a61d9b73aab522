// Merges the copies of the list on different devices and relays, without losing any data. The result is the same on all
// devices.
import { compareTexts } from '#src/core/compare-texts.ts';
import { canonicalJson } from '#src/community/protocol/writers/canonical-json.ts';
import { chosenMsOf } from './live-entries.ts';
import type { CommunityList, CommunityListEntry, CommunityTombstone, JoinMaterial } from './types.ts';
import { mergeCuts, withKeysOf } from './unite-keys.ts';

/** For unknown fields in both lists, those of `newer` are used. */
export function mergeCommunityLists(older: CommunityList, newer: CommunityList): CommunityList {
  const entries = new Map<string, CommunityListEntry>();
  for (const entry of [...older.entries, ...newer.entries]) {
    const known = entries.get(entry.community_id);
    entries.set(entry.community_id, known ? mergeEntries(known, entry) : entry);
  }
  return {
    ...older,
    ...newer,
    entries: sorted(entries.values()),
    tombstones: latestTombstones([...older.tombstones, ...newer.tombstones]),
  };
}

/** Keeps a removal on this device from being undone by a read that started earlier. */
export function keepNewerTombstones(list: CommunityList, cachedList: CommunityList | undefined): CommunityList {
  const removedAt = new Map(list.tombstones.map(({ community_id, removed_at }) => [community_id, removed_at]));
  const newer = cachedList?.tombstones.filter(
    ({ community_id, removed_at }) => removed_at > (removedAt.get(community_id) ?? -1),
  );
  return newer?.length ? { ...list, tombstones: latestTombstones([...list.tombstones, ...newer]) } : list;
}

function latestTombstones(tombstones: readonly CommunityTombstone[]): CommunityTombstone[] {
  const latest = new Map<string, CommunityTombstone>();
  for (const tombstone of tombstones) {
    const known = latest.get(tombstone.community_id);
    if (!known || tombstone.removed_at > known.removed_at) latest.set(tombstone.community_id, tombstone);
  }
  return sorted(latest.values());
}

const sorted = <Item extends { readonly community_id: string }>(items: Iterable<Item>): Item[] =>
  [...items].sort((a, b) => compareTexts(a.community_id, b.community_id));

function mergeEntries(first: CommunityListEntry, second: CommunityListEntry): CommunityListEntry {
  const { channel_cuts: _, excluded_at_epoch: __, seed: ___, ...rest } = { ...first, ...second };
  const cuts = mergeCuts(first.channel_cuts, second.channel_cuts);
  const [newest, other] =
    compareCurrents(first.current, second.current) <= 0
      ? [first.current, second.current]
      : [second.current, first.current];
  const seeds = [first.seed, second.seed].filter((seed) => seed !== undefined);
  const current = [other, ...seeds].reduce((material, lesser) => withKeysOf(material, lesser, cuts), newest);
  const [oldest] = seeds.toSorted(compareSeeds);
  const excludedAt = Math.max(first.excluded_at_epoch ?? -1, second.excluded_at_epoch ?? -1);
  const addedAt = Math.max(first.added_at, second.added_at);
  return {
    ...rest,
    current,
    added_at: addedAt,
    ...((first.rekeyed_at ?? second.rekeyed_at) !== undefined && {
      rekeyed_at: addedAt,
      chosen_at: Math.max(chosenMsOf(first), chosenMsOf(second)),
    }),
    ...latest('joined_at', first, second),
    ...latest('refused_at', first, second),
    ...(oldest && { seed: oldest.root_epoch === current.root_epoch ? current : oldest }),
    ...(cuts && { channel_cuts: cuts }),
    ...(excludedAt > current.root_epoch && { excluded_at_epoch: excludedAt }),
  };
}

function latest(name: 'joined_at' | 'refused_at', first: CommunityListEntry, second: CommunityListEntry) {
  const ms = Math.max(first[name] ?? 0, second[name] ?? 0);
  return ms > 0 ? { [name]: ms } : undefined;
}

const compareCurrents = (a: JoinMaterial, b: JoinMaterial): number =>
  b.root_epoch - a.root_epoch || compareRevisions(a, b);
const compareSeeds = (a: JoinMaterial, b: JoinMaterial): number =>
  a.root_epoch - b.root_epoch || compareRevisions(a, b);

/**
 * The higher revision first. If they are equal, the texts are compared, excluding keys that will be merged anyway, so
 * that merging keys doesn't change the order.
 */
const compareRevisions = (a: JoinMaterial, b: JoinMaterial): number =>
  (b.rev ?? 0) - (a.rev ?? 0) ||
  compareTexts(ownText(a), ownText(b)) ||
  compareTexts(canonicalJson(a), canonicalJson(b));

function ownText(material: JoinMaterial): string {
  const { channels: _, control_pk: __, control_root: ___, held_roots: ____, refounder: _____, ...rest } = material;
  return canonicalJson(rest);
}
