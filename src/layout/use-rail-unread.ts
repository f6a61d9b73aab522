import { CONFIGURED_COMMUNITY_ID, MAIN_CHANNEL_ID } from '#src/core/config/build-config.ts';
import type { ChannelId } from '#src/core/contracts/ids.ts';
import { COMMUNITY_ROOM_PREFIX } from '#src/core/names/room-keys.ts';
import { useCommunityChannels } from '#src/community/sync/control/use-community-channels.ts';
import { useCommunity } from '#src/community/sync/list/use-communities.ts';
import { useTavrineUnread } from '#src/community/view/read-marks/use-tavrine-unread.ts';
import { useMutes } from '#src/community/admin/use-mutes.ts';

/** Which entries of the rail have unread messages. */
export interface RailUnread {
  /** The number of channels with unread messages, without muted ones. */
  readonly feed?: number;
  readonly chat?: boolean;
  readonly notifications?: boolean;
}

export function useRailUnread(): RailUnread {
  const community = useCommunity(CONFIGURED_COMMUNITY_ID);
  const { byChannel } = useTavrineUnread(community, useCommunityChannels(community, false));
  const { isTavrineChannelMuted } = useMutes();
  const isMuted = (channelId: ChannelId) =>
    isTavrineChannelMuted(COMMUNITY_ROOM_PREFIX, CONFIGURED_COMMUNITY_ID ?? '', channelId);
  return {
    feed: [...byChannel.keys()].filter((channelId) => !isMuted(channelId)).length,
    chat: byChannel.has(MAIN_CHANNEL_ID),
    notifications: [...byChannel.values()].some(({ mention }) => mention),
  };
}
