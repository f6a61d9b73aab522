import type { ChannelCategory, CommunityChannel, Hex64 } from '#src/community/protocol/types.ts';
import {
  foldableChannelIds,
  groupChannelsByCategory,
  orderChannelCategories,
} from '#src/community/sync/channels/channel-categories.ts';

/** Stored among the keys of collapsed groups, but means that the group of muted channels is expanded. */
export const MUTED_GROUP_KEY = '\0muted-open';

export interface ListedCategory {
  readonly key: string;
  readonly name: string;
  readonly isFolded: boolean;
}

export interface ChannelListGroup {
  /** Omitted for channels without a category. */
  readonly category?: ListedCategory;
  /** Whether a channel of the category is unread. Muted channels don't count. */
  readonly hasUnread?: boolean;
  readonly channels: readonly CommunityChannel[];
}

export interface ChannelListView {
  /** All categories, including empty ones, in order. */
  readonly categories?: readonly Pick<ChannelCategory, 'idHex' | 'name'>[];
  /** Whether to show a category in which the user sees no channels. */
  readonly showsEmpty?: (categoryId: Hex64) => boolean;
  /** Keys of the collapsed groups. */
  readonly folded: readonly string[];
  readonly isCurrent: (channel: CommunityChannel) => boolean;
  readonly isUnread: (channel: CommunityChannel) => boolean;
  readonly isMuted: (channel: CommunityChannel) => boolean;
  readonly mutedTitle: (count: number) => string;
}

/**
 * Plans the channel list from top to bottom. A collapsed category still shows the current and unread channels. If there
 * are enough muted channels, they form their own group at the end.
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
  // A category with only muted channels disappears with them.
  const isEmpty = (id: Hex64) => !channels.some(({ categoryId }) => categoryId === id) && showsEmpty?.(id) === true;
  const ordered = orderChannelCategories(categories, known, isEmpty);
  const groups = ordered.map(({ channels: own, key, name }): ChannelListGroup => {
    const isFolded = folded.includes(key);
    return {
      category: { key, name, isFolded },
      hasUnread: own.some((channel) => isUnread(channel) && !isMuted(channel)),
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
