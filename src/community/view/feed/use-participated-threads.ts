import { useContext } from 'react';
import { nowSeconds } from '#src/core/clock.ts';
import { tavrineThreadReadKey } from '#src/core/names/room-keys.ts';
import { MuteListContext } from '#src/core/profiles/mute-list-context.ts';
import { useCurrentUser } from '#src/accounts/login/current-user.ts';
import { useReadState } from '#src/accounts/read-marks/read-state-context.ts';
import { assembleChatRows } from '#src/community/sync/rows/assemble-chat-rows.ts';
import type { Community, CommunityChannel } from '#src/community/protocol/types.ts';
import { PER_CHANNEL, useCommunityRecentRumors } from '../read-marks/use-community-recent-rumors.ts';
import { useCountedRumors } from '../read-marks/use-counted-rumors.ts';
import { useChannelRules, useJoinTimes } from '../use-channel-rules.ts';
import { useCommunityMessageRules } from '../use-community-message-rules.ts';
import { foldParticipatedThreads, type ThreadOfMine } from './fold-participated-threads.ts';
import { useIdleComputed } from '#src/chat/timeline/list/threads/use-idle-computed.ts';

export interface ParticipatedThread extends ThreadOfMine {
  /** Whether others have replied since the user last read the thread. */
  readonly hasNew: boolean;
}

export interface ParticipatedThreads {
  readonly threads: readonly ParticipatedThread[];
  readonly isLoading: boolean;
  readonly hasNew: boolean;
  /** `time` in unix seconds. */
  readonly markRead: (rootId: string, time: number) => void;
  readonly markAllRead: () => void;
}

/** The threads of a community that the signed-in user started or replied to, as stored on this device. */
export function useParticipatedThreads(
  community: Community,
  channels: readonly CommunityChannel[],
): ParticipatedThreads {
  const self = useCurrentUser().user?.pubkey;
  const { mutedPubkeys } = useContext(MuteListContext);
  const { readState, markRead } = useReadState();
  const rules = useCommunityMessageRules(community);
  const rulesOf = useChannelRules(community, channels);
  const channelIds = channels.map(({ idHex }) => idHex);
  const { byChannel, isLoading } = useCommunityRecentRumors(community.idHex, channelIds);
  const counted = useCountedRumors(community, channels);

  const joinTimes = useJoinTimes(community);
  const found = useIdleComputed(
    community.idHex,
    () => {
      if (!rules.ready || !self) return undefined;
      const shown = [...byChannel].map(([id, rumors]) => {
        // People who were locked out can write so much that the latest messages contain nothing else.
        const read = rumors.length < PER_CHANNEL ? rumors : (counted.get(id) ?? rumors);
        const { messages, quarantined } = assembleChatRows(read, nowSeconds(), rules, {
          ...rulesOf(id),
          self,
          joinTimes,
        });
        const isShown = ({ author, rumorId }: (typeof messages)[number]) =>
          !mutedPubkeys.has(author) && !quarantined.has(rumorId);
        return [id, messages.filter(isShown)] as const;
      });
      return foldParticipatedThreads(new Map(shown), self);
    },
    [byChannel, counted, joinTimes, rules, rulesOf, self, mutedPubkeys],
  );

  const threads = (found ?? []).map((thread): ParticipatedThread => {
    const readUntil = readState[tavrineThreadReadKey(thread.root.id)] ?? 0;
    return { ...thread, hasNew: thread.lastReplyBy !== self && thread.lastReplyAt > readUntil };
  });
  const unread = threads.filter(({ hasNew }) => hasNew);
  const mark = (rootId: string, time: number) => {
    if (time > 0) markRead(tavrineThreadReadKey(rootId), time);
  };
  return {
    threads,
    isLoading: isLoading || found === undefined,
    hasNew: unread.length > 0,
    markRead: mark,
    markAllRead: () => unread.forEach(({ root, lastReplyAt }) => mark(root.id, lastReplyAt)),
  };
}
