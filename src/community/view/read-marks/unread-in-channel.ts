import { useContext } from 'react';
import { useCurrentUser } from '#src/accounts/login/current-user.ts';
import { useReadState } from '#src/accounts/read-marks/read-state-context.ts';
import { nowMs } from '#src/core/clock.ts';
import type { ChannelId, CommunityId, Pubkey } from '#src/core/contracts/ids.ts';
import { COMMUNITY_ROOM_PREFIX, tavrineChannelReadKey } from '#src/core/names/room-keys.ts';
import { MuteListContext } from '#src/core/profiles/mute-list-context.ts';
import { useMutes } from '#src/community/admin/use-mutes.ts';
import { channelRulesFor } from '#src/community/protocol/rules/channel-rules.ts';
import type { CommunityChannel } from '#src/community/protocol/types.ts';
import { joinedMsOf } from '#src/community/sync/list/live-entries.ts';
import { useCommunityEntries } from '#src/community/sync/list/use-community-entries.ts';
import type { SpamPolicy } from '#src/community/sync/rows/spam/spam-policy.ts';
import type { RoomMarks } from '#src/community/sync/wire/types.ts';
import { communityMessageRules } from '../community-message-rules.ts';
import { isForumView, useForumAsChat } from '../forum-channels.ts';
import { useSpamPolicy } from '../use-spam-policy.ts';
import { channelActivity } from './channel-activity.ts';

export interface Reader {
  readonly viewer: Pubkey | undefined;
  /** Authors whom the viewer has blocked. */
  readonly muted: ReadonlySet<string>;
  readonly policy: SpamPolicy;
  readonly joinedAtMs: (communityId: CommunityId) => number | undefined;
  /** The time up to which a channel has been read, in unix seconds; 0 if it never was. */
  readonly readUntil: (channelId: ChannelId) => number;
  /** In muted channels, only mentions count. */
  readonly isMuted: (communityId: CommunityId, channelId: ChannelId) => boolean;
  readonly isForum: (channel: CommunityChannel) => boolean;
}

/** `unreadFor` the signed-in account. */
export function useUnreadIn(): RoomMarks['unreadIn'] {
  const viewer = useCurrentUser().user?.pubkey;
  const { getLastRead } = useReadState();
  const { mutedPubkeys: muted } = useContext(MuteListContext);
  const { isTavrineChannelMuted } = useMutes();
  const policy = useSpamPolicy();
  const forumAsChat = useForumAsChat();
  const joinedMs = new Map(useCommunityEntries().map((entry) => [entry.community_id, joinedMsOf(entry)]));
  return unreadFor({
    viewer,
    muted,
    policy,
    joinedAtMs: (communityId) => joinedMs.get(communityId),
    readUntil: (channelId) => getLastRead(tavrineChannelReadKey(channelId)),
    isMuted: (communityId, channelId) => isTavrineChannelMuted(COMMUNITY_ROOM_PREFIX, communityId, channelId),
    isForum: (channel) => isForumView(channel, forumAsChat),
  });
}

/** Judges like the unread marks, for communities whose marks aren't rendered. */
export const unreadFor =
  (reader: Reader): RoomMarks['unreadIn'] =>
  (community, state, timeouts) => {
    const { muted, policy, viewer } = reader;
    const judgedMs = nowMs();
    const rules = communityMessageRules(community, state, viewer);
    return (channel, rumors) => {
      const { idHex, publicUntil } = channel;
      const { latest, latestMention } = channelActivity({
        rumors,
        happenings: [],
        isForum: reader.isForum(channel),
        rules,
        channelRules: channelRulesFor(state, idHex, community.id, timeouts, undefined, judgedMs, publicUntil),
        viewer,
        muted,
        joinedAtMs: reader.joinedAtMs(community.idHex),
        policy,
        joinTimes: undefined,
        nowMs: judgedMs,
      });
      return (reader.isMuted(community.idHex, idHex) ? latestMention : latest) > reader.readUntil(idHex);
    };
  };
