import type { CommunityList, CommunityListEntry } from './types.ts';

export const EMPTY_LIST: CommunityList = { entries: [], tombstones: [] };

/** Whether the community is joined. If an entry and a removal have the same time, the removal counts. */
export function holdsCommunity({ entries, tombstones }: CommunityList, communityId: string): boolean {
  const entry = entries.find(({ community_id }) => community_id === communityId);
  const tombstone = tombstones.find(({ community_id }) => community_id === communityId);
  return entry !== undefined && (tombstone === undefined || tombstone.removed_at < entry.added_at);
}

export function liveCommunityEntries({ entries, tombstones }: CommunityList): CommunityListEntry[] {
  const removedAt = new Map(tombstones.map(({ community_id, removed_at }) => [community_id, removed_at]));
  return entries.filter(({ added_at, community_id }) => (removedAt.get(community_id) ?? -1) < added_at);
}

/** Communities that were left and not joined again. */
export function removedCommunityIds(list: CommunityList): string[] {
  const live = new Set(liveCommunityEntries(list).map(({ community_id }) => community_id));
  return list.tombstones.flatMap(({ community_id }) => (live.has(community_id) ? [] : community_id));
}

/** When the account joined the community. */
export const joinedMsOf = ({ added_at, joined_at }: CommunityListEntry): number =>
  typeof joined_at === 'number' ? joined_at : added_at;

/** Whether the community has a newer root that this account didn't receive. */
export const isCommunityExcluded = ({ current, excluded_at_epoch }: CommunityListEntry): boolean =>
  typeof excluded_at_epoch === 'number' && excluded_at_epoch > current.root_epoch;

/** Why retrying a join is unnecessary: the community was left since, or has already been joined. */
export function replayVerdict(list: CommunityList, entry: CommunityListEntry): 'superseded' | 'held' | undefined {
  const { added_at: addedAt, community_id: id } = entry;
  if (list.tombstones.some(({ community_id, removed_at }) => community_id === id && removed_at >= addedAt)) {
    return 'superseded';
  }
  const isHeld = liveCommunityEntries(list).some(
    ({ added_at, community_id }) => community_id === id && added_at >= addedAt,
  );
  return isHeld ? 'held' : undefined;
}
