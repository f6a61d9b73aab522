import type { ChannelCategory, CommunityChannel, Hex64 } from '#src/community/protocol/types.ts';
import {
  foldableChannelIds,
  groupChannelsByCategory,
  orderChannelCategories,
} from '#src/community/sync/channels/channel-categories.ts';

/** Among the keys of folded groups it means the opposite: that the muted channels are unfolded. */
export const MUTED_GROUP_KEY = '\0muted-open';

export interface ListedCategory {
  readonly key: string;
  readonly name: string;
  readonly isFolded: boolean;
}

export interface ChannelListGroup {
  /** Nothing for the channels without a category. */
  readonly category?: ListedCategory;
  readonly channels: readonly CommunityChannel[];
}

export interface ChannelListView {
  /** Those that exist without channels as well, in their order. */
  readonly categories?: readonly Pick<ChannelCategory, 'idHex' | 'name'>[];
  /** Whether the reader is shown that one while they see no channel in it. */
  readonly showsEmpty?: (categoryId: Hex64) => boolean;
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
  { categories: known = [], folded, isCurrent, isMuted, isUnread, mutedTitle, showsEmpty }: ChannelListView,
): ChannelListGroup[] {
  const apart = foldableChannelIds(channels, isMuted);
  const { categories, uncategorized } = groupChannelsByCategory(
    channels.filter(({ idHex }) => !apart.has(idHex)),
    ({ category }) => category,
  );
  // Where only muted channels stand, the category has gone with them.
  const isEmpty = (id: Hex64) => !channels.some(({ categoryId }) => categoryId === id) && showsEmpty?.(id) === true;
  const ordered = orderChannelCategories(categories, known, isEmpty);
  const groups = ordered.map(({ channels: own, key, name }): ChannelListGroup => {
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
