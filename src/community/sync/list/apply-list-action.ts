import { nowMs } from '#src/core/clock.ts';
import { chosenMsOf, holdsCommunity, isCommunityExcluded, joinedMsOf, liveCommunityEntries } from './live-entries.ts';
import { mergeCommunityLists } from './merge-community-lists.ts';
import type { ChannelKeyEntry, CommunityList, CommunityListAction, CommunityListEntry } from './types.ts';
import { mergeCuts, ownKeyOf, sortedById, withKeysOf, withoutCutChannels, withPriors } from './unite-keys.ts';
import { retiredKeysOf } from './retired-keys.ts';

/** Actions on communities that aren't in the list do nothing, except for adding and removing. */
export function applyCommunityListAction(
  list: CommunityList,
  action: CommunityListAction,
  atMs = nowMs(),
): CommunityList {
  if (action.type === 'add') {
    const { entry, keepsKeys = false } = action;
    const held = liveCommunityEntries(list).find(({ community_id }) => community_id === entry.community_id);
    const added = held && keepsKeys ? { ...held, added_at: entry.added_at } : entry;
    return mergeCommunityLists(list, { entries: [{ ...added, joined_at: joinedMsOf(held ?? entry) }], tombstones: [] });
  }
  if (action.type === 'remove') {
    const { communityId, removedAt = atMs, removedBy, unlessJoined = false } = action;
    if (unlessJoined && holdsCommunity(list, communityId)) {
      const refuse = (entry: CommunityListEntry) =>
        entry.community_id === communityId ? { ...entry, refused_at: removedAt } : entry;
      return { ...list, entries: list.entries.map(refuse) };
    }
    const by = removedBy && { removed_by: removedBy };
    const tombstone = { community_id: communityId, removed_at: removedAt, ...by };
    return mergeCommunityLists(list, { entries: [], tombstones: [tombstone] });
  }
  const communityId = action.type === 'refresh-current' ? action.current.community_id : action.communityId;
  const isHeld = holdsCommunity(list, communityId);
  const entries = list.entries.map((entry) => {
    if (entry.community_id !== communityId) return entry;
    // If the community was left on another device, updating its keys here must not restore it.
    const isReturning = !isHeld && isCommunityExcluded(entry);
    return changeEntry(entry, action, isHeld || isReturning ? atMs : 0, isReturning);
  });
  return { ...list, entries };
}

function changeEntry(
  entry: CommunityListEntry,
  action: Exclude<CommunityListAction, { type: 'add' | 'remove' }>,
  refreshedMs: number,
  isReturning: boolean,
): CommunityListEntry {
  const { channel_cuts: cuts, current } = entry;
  switch (action.type) {
    case 'exclude': {
      if (action.epoch < current.root_epoch) return entry;
      return { ...entry, excluded_at_epoch: Math.max(entry.excluded_at_epoch ?? 0, action.epoch) };
    }
    case 'refresh-current': {
      const { excluded_at_epoch: excludedAt = 0, ...rest } = entry;
      const addedAt = Math.max(entry.added_at, refreshedMs);
      return {
        ...rest,
        // The new material may come from a screen that didn't know all keys.
        current: withKeysOf(action.current, current, cuts),
        added_at: addedAt,
        joined_at: joinedMsOf(entry),
        rekeyed_at: addedAt,
        chosen_at: isReturning ? addedAt : chosenMsOf(entry),
        ...(excludedAt > action.current.root_epoch && { excluded_at_epoch: excludedAt }),
      };
    }
    case 'refresh-channels': {
      const allCuts = mergeCuts(cuts, action.cuts);
      const channels = action.upsert ? upsertChannelKeys(current.channels, action.channels) : action.channels;
      return {
        ...entry,
        current: { ...current, channels: withoutCutChannels(channels, allCuts) },
        ...(allCuts && { channel_cuts: allCuts }),
      };
    }
    case 'refresh-relays':
      return { ...entry, current: { ...current, relays: action.relays } };
    case 'set-control-root': {
      if (action.epoch !== current.root_epoch || current.control_pk === undefined) return entry;
      return { ...entry, current: { ...current, control_root: action.controlRootHex } };
    }
  }
}

/** New keys replace those of the same or an older epoch. Replaced keys are kept as the channel's older keys. */
function upsertChannelKeys(
  existing: readonly ChannelKeyEntry[],
  incoming: readonly ChannelKeyEntry[],
): ChannelKeyEntry[] {
  const channels = new Map(existing.map((entry) => [entry.id.toLowerCase(), entry]));
  for (const entry of incoming) {
    const id = entry.id.toLowerCase();
    const known = channels.get(id);
    if (!known) channels.set(id, entry);
    else if (known.epoch <= entry.epoch) {
      const priors = [...retiredKeysOf(entry.priors), ...ownKeyOf(known), ...retiredKeysOf(known.priors)];
      channels.set(id, withPriors({ ...entry, name: entry.name || known.name }, priors));
    }
  }
  return sortedById([...channels.values()]);
}
