import { useContext, useEffect, useState } from 'react';
import { useCurrentUser } from '#src/accounts/login/current-user.ts';
import { useReadState } from '#src/accounts/read-marks/read-state-context.ts';
import type { ChannelId } from '#src/core/contracts/ids.ts';
import { tavrineChannelReadKey } from '#src/core/names/room-keys.ts';
import { MuteListContext } from '#src/core/profiles/mute-list-context.ts';
import { FUTURE_SKEW_MS } from '#src/community/sync/rows/scheduled-ahead.ts';
import type { Community, CommunityChannel } from '#src/community/protocol/types.ts';
import { joinedMsOf } from '#src/community/sync/list/live-entries.ts';
import { useCommunityListEntry } from '#src/community/sync/list/use-communities.ts';
import { isForumView, useForumAsChat } from '../forum-channels.ts';
import { recordQuarantine } from '../quarantine.ts';
import { isSuspicious } from '#src/community/sync/rows/spam/detect-chat-flood.ts';
import { RecentValues } from '../recent-values.ts';
import { StableResults } from '#src/core/stable-results.ts';
import { useChannelRules, useJoinTimes } from '../use-channel-rules.ts';
import { useCommunityMessageRules } from '../use-community-message-rules.ts';
import { useJudgedMs } from '../use-judged-ms.ts';
import { useSpamPolicy } from '../use-spam-policy.ts';
import { useWakeAt } from '#src/core/use-wake-at.ts';
import { type ChannelActivity, channelActivity, type Happening } from './channel-activity.ts';
import { useCountedRumors } from './use-counted-rumors.ts';
import { useUnreadMentions } from './use-unread-mentions.ts';

export interface ChannelUnread {
  /** Time of the latest message, in unix seconds. */
  readonly latest: number;
  /** Whether any unread message mentions the account. */
  readonly mention: boolean;
}

export interface CommunityUnread {
  /** Only contains channels with unread messages. The same map while its content is unchanged. */
  readonly byChannel: ReadonlyMap<ChannelId, ChannelUnread>;
  readonly markRead: (channelIdHex: ChannelId, secs: number) => void;
}

export type HappeningsByChannel = ReadonlyMap<ChannelId, readonly Happening[]>;
type UnreadEntry = readonly [ChannelId, ChannelUnread];

const NO_RUMORS: readonly never[] = [];
const NOTHING_ELSE: HappeningsByChannel = new Map();
const MAX_CHANNELS = 1_000;

/** The unread channels of a community, as far as this device knows. */
export function useTavrineUnread(
  community: Community | undefined,
  channels: readonly CommunityChannel[],
  happenings: HappeningsByChannel = NOTHING_ELSE,
  fetchRules = false,
): CommunityUnread {
  const { markRead, readState } = useReadState();
  const activities = useChannelActivities(community, channels, happenings, fetchRules);
  const [unreadMaps] = useState(() => new StableResults((_, entries: readonly UnreadEntry[]) => new Map(entries)));
  const readUntil = (id: ChannelId) => readState[tavrineChannelReadKey(id)] ?? 0;
  const unread = activities.flatMap(([id, { latest, latestMention }]): UnreadEntry[] =>
    latest > readUntil(id) ? [[id, { latest, mention: latestMention > readUntil(id) }]] : [],
  );
  return {
    byChannel: unreadMaps.get('', unread),
    markRead: (id, secs) => {
      if (secs > 0) markRead(tavrineChannelReadKey(id), secs);
    },
  };
}

function useChannelActivities(
  community: Community | undefined,
  channels: readonly CommunityChannel[],
  happenings: HappeningsByChannel,
  fetchRules: boolean,
): readonly (readonly [ChannelId, ChannelActivity])[] {
  const communityIdHex = community?.idHex;
  const viewer = useCurrentUser().user?.pubkey;
  const { mutedPubkeys: muted } = useContext(MuteListContext);
  const rules = useCommunityMessageRules(community, fetchRules);
  const rulesOf = useChannelRules(community, channels, false);
  const entry = useCommunityListEntry(communityIdHex);
  const joinedAtMs = entry && joinedMsOf(entry);
  const forumAsChat = useForumAsChat();
  const policy = useSpamPolicy();
  const rumors = useCountedRumors(community, channels);
  const mentions = useUnreadMentions(community, rumors, rules);
  // Join times are only loaded if there may be spam, because guestbooks can be long.
  const isAnySuspicious = [...rumors.values()].some((group) => isSuspicious(group, viewer, policy));
  const joinTimes = useJoinTimes(isAnySuspicious ? community : undefined);
  const [judgedMs, judgeAnew] = useJudgedMs(rumors);
  const [known] = useState(() => new RecentValues(channelActivity, MAX_CHANNELS));
  const activities = channels.map((channel) => {
    const { idHex: channelIdHex } = channel;
    const activity = known.get(channelIdHex, {
      rumors: rumors.get(channelIdHex) ?? NO_RUMORS,
      mentions: mentions.get(channelIdHex) ?? NO_RUMORS,
      happenings: happenings.get(channelIdHex) ?? NO_RUMORS,
      isForum: isForumView(channel, forumAsChat),
      rules,
      channelRules: rulesOf(channelIdHex),
      viewer,
      muted,
      joinedAtMs,
      policy,
      joinTimes,
      nowMs: judgedMs,
    });
    return [channelIdHex, activity] as const;
  });

  const dueMs = activities.flatMap(([, { nextDueMs }]) => nextDueMs ?? []);
  useWakeAt(dueMs.length > 0 ? Math.min(...dueMs) - FUTURE_SKEW_MS : undefined, judgeAnew);
  useEffect(() => {
    if (!communityIdHex || !joinTimes) return;
    activities.forEach(([id, { spam }]) => {
      if (spam.size > 0) recordQuarantine(communityIdHex, id, rumors.get(id) ?? NO_RUMORS, spam);
    });
  }, [communityIdHex, activities, joinTimes, rumors]);
  return activities;
}
