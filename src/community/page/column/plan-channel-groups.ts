import type { CommunityChannel } from '#src/community/protocol/types.ts';
import { groupChannelsByCategory } from '#src/community/sync/channels/channel-categories.ts';

export interface ChannelListGroup {
  /** Nothing for the channels without a category. */
  readonly category?: { readonly key: string; readonly name: string; readonly isFolded: boolean };
  readonly channels: readonly CommunityChannel[];
}

export interface ChannelListView {
  /** The keys of the categories that the reader has folded. */
  readonly folded: readonly string[];
  readonly isCurrent: (channel: CommunityChannel) => boolean;
  readonly isUnread: (channel: CommunityChannel) => boolean;
}

/** The channel list from top to bottom. A folded category still shows the current channel and what is unread. */
export function planChannelGroups(
  channels: readonly CommunityChannel[],
  { folded, isCurrent, isUnread }: ChannelListView,
): ChannelListGroup[] {
  const { categories, uncategorized } = groupChannelsByCategory(channels, ({ category }) => category);
  const groups = categories.map(({ channels: own, key, name }): ChannelListGroup => {
    const isFolded = folded.includes(key);
    return {
      category: { key, name, isFolded },
      channels: isFolded ? own.filter((channel) => isCurrent(channel) || isUnread(channel)) : own,
    };
  });
  return uncategorized.length > 0 ? [{ channels: uncategorized }, ...groups] : groups;
}
