import type { CommunityChannel } from '#src/community/protocol/types.ts';
import { foldableChannelIds, groupChannelsByCategory } from '#src/community/sync/channels/channel-categories.ts';

/** Among the keys of folded groups it means the opposite: that the muted channels are unfolded. */
export const MUTED_GROUP_KEY = '\0muted-open';

export interface ChannelListGroup {
  /** Nothing for the channels without a category. */
  readonly category?: { readonly key: string; readonly name: string; readonly isFolded: boolean };
  readonly channels: readonly CommunityChannel[];
}

export interface ChannelListView {
  /** The keys of the groups that the reader has folded. */
  readonly folded: readonly string[];
  readonly isCurrent: (channel: CommunityChannel) => boolean;
  readonly isUnread: (channel: CommunityChannel) => boolean;
  readonly isMuted: (channel: CommunityChannel) => boolean;
  readonly mutedTitle: (count: number) => string;
}

/**
 * The channel list from top to bottom. A folded category still shows the current channel and what is unread. Muted
 * channels come last in a group of their own, once there are enough of them.
 */
export function planChannelGroups(
  channels: readonly CommunityChannel[],
  { folded, isCurrent, isMuted, isUnread, mutedTitle }: ChannelListView,
): ChannelListGroup[] {
  const apart = foldableChannelIds(channels, isMuted);
  const { categories, uncategorized } = groupChannelsByCategory(
    channels.filter(({ idHex }) => !apart.has(idHex)),
    ({ category }) => category,
  );
  const groups = categories.map(({ channels: own, key, name }): ChannelListGroup => {
    const isFolded = folded.includes(key);
    return {
      category: { key, name, isFolded },
      channels: isFolded ? own.filter((channel) => isCurrent(channel) || isUnread(channel)) : own,
    };
  });
  if (uncategorized.length > 0) groups.unshift({ channels: uncategorized });
  if (apart.size > 0) {
    const muted = channels.filter(({ idHex }) => apart.has(idHex));
    const isFolded = !folded.includes(MUTED_GROUP_KEY);
    groups.push({
      category: { key: MUTED_GROUP_KEY, name: mutedTitle(apart.size), isFolded },
      channels: isFolded ? muted.filter(isCurrent) : muted,
    });
  }
  return groups;
}
