import type { CommunityList, CommunityListEntry } from './types.ts';

export const EMPTY_LIST: CommunityList = { entries: [], tombstones: [] };

/** Whether the community is joined. */
export const holdsCommunity = (list: CommunityList, communityId: string): boolean =>
  liveCommunityEntries(list).some(({ community_id }) => community_id === communityId);

/** The communities that are joined. If an entry and a removal have the same time, the removal counts. */
export function liveCommunityEntries({ entries, tombstones }: CommunityList): CommunityListEntry[] {
  const removals = new Map(tombstones.map((tombstone) => [tombstone.community_id, tombstone]));
  return entries.filter((entry) => {
    const removal = removals.get(entry.community_id);
    // New keys undo a removal by others, but not the user's own decision to leave, which the device that received the
    // keys may not have known.
    return !removal || removal.removed_at < (removal.removed_by ? entry.added_at : chosenMsOf(entry));
  });
}

/** Communities that were left and not joined again. */
export function removedCommunityIds(list: CommunityList): string[] {
  const live = new Set(liveCommunityEntries(list).map(({ community_id }) => community_id));
  return list.tombstones.flatMap(({ community_id }) => (live.has(community_id) ? [] : community_id));
}

/** When the account joined the community. */
export const joinedMsOf = ({ added_at, joined_at }: CommunityListEntry): number =>
  typeof joined_at === 'number' ? joined_at : added_at;

/** When the user last decided to be a member. */
export const chosenMsOf = ({ added_at, chosen_at, rekeyed_at }: CommunityListEntry): number =>
  typeof chosen_at === 'number' && rekeyed_at === added_at ? chosen_at : added_at;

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
