import { skipToken, useQuery, useQueryClient } from '@tanstack/react-query';
import { useRef, useState } from 'react';
import { nowMs } from '#src/core/clock.ts';
import type { ChannelId } from '#src/core/contracts/ids.ts';
import { channelHistoryScope, channelScope, communityGuestbookScope } from '#src/core/names/wire-scopes.ts';
import { encodePeerAdvert } from '#src/core/realtime-peers.ts';
import { isRealtimeTopicId } from '#src/core/realtime-topic.ts';
import { useCurrentUser } from '#src/accounts/login/current-user.ts';
import { MAX_AHEAD_SECS } from '#src/chat/conversation/date-after.ts';
import { shareRowsByRumorId } from '#src/chat/timeline/fold/share-rows.ts';
import type { ChatScope } from '#src/chat/timeline/room/chat-scope.ts';
import { APP_STATE_KIND } from '#src/community/protocol/kinds.ts';
import { channelRulesFor, isMessageSuppressed } from '#src/community/protocol/rules/channel-rules.ts';
import { isAuthorOpen } from '#src/community/protocol/rules/old-key-rule.ts';
import { isSearchStuck } from '#src/community/sync/control/planes/former-guestbooks.ts';
import { useCommunityChannels } from '#src/community/sync/control/use-community-channels.ts';
import { useAwaitedHistories } from '#src/community/sync/history/use-awaited-histories.ts';
import { useCommunity } from '#src/community/sync/list/use-communities.ts';
import { storedOldKeyRules } from '#src/community/sync/opening/late-rows.ts';
import { mergeChannelRows } from '#src/community/sync/send/channel-rows.ts';
import { toastUndone } from '#src/community/sync/send/toast-undone.ts';
import { useChannelSender } from '#src/community/sync/send/use-channel-sender.ts';
import { queryChannelAppState } from '#src/community/sync/store/app-queries.ts';
import type { ChannelRumor } from '#src/community/sync/store/community-store.ts';
import { useGuestbookRules } from '#src/community/view/use-channel-rules.ts';
import { useWireScopes } from '#src/shell/gestures/use-wire-scopes.ts';
import { hasRealtimeNode } from '../realtime/realtime-node.ts';
import { useRealtimeChannel } from '../realtime/use-realtime-channel.ts';
import type { MiniAppSync } from '../types.ts';
import { sendChannelAppRumor } from './send-channel-app-rumor.ts';
import { APP_QUERY_OPTIONS, stateTags, stateText } from './state-update.ts';
import { useChannelPeers } from './use-channel-peers.ts';
import { useStateUpdates } from './use-state-updates.ts';

const channelAppStateKey = (channelId: ChannelId, sessionId: string) =>
  ['tavrine', 'app-state', channelId, sessionId] as const;

const MAX_ADDING = 16;
const NO_ROWS: readonly ChannelRumor[] = [];

/**
 * Synchronises an app in a community's channel. The app continues when the channel gets new keys, even while its page
 * is closed.
 */
export function useChannelAppSync(
  { channel: { idHex }, community: { idHex: communityId } }: ChatScope & { readonly kind: 'tavrine' },
  sessionId: string,
): MiniAppSync {
  const queryClient = useQueryClient();
  const self = useCurrentUser().user?.pubkey;
  const community = useCommunity(communityId);
  const channel = useCommunityChannels(community).find((each) => each.idHex === idHex);
  const sender = useChannelSender(community, channel);
  const state = sender?.state;
  const { history, isSettled, nowMs: judgedMs, timeouts } = useGuestbookRules(community);
  // Whoever may not write in the channel can't take part in its apps either.
  const rules = channelRulesFor(state, idHex, community?.id, timeouts, history, judgedMs, channel?.publicUntil);
  const isRefused = (row: ChannelRumor) =>
    state?.banned.has(row.author) === true || isMessageSuppressed(rules, row, self);
  const queryKey = channelAppStateKey(idHex, sessionId);
  const [withdrawals, setWithdrawals] = useState(0);
  const { data: rows = NO_ROWS } = useQuery({
    ...APP_QUERY_OPTIONS,
    queryKey,
    queryFn:
      // An update can't be taken back from an app, so this waits until it is known who may write.
      community && channel && state && isSettled
        ? async ({ signal }) => {
            const { given, standingOf } = await storedOldKeyRules(community);
            const standing = standingOf(channel.idHex) ?? (() => 'counts');
            const isOpen = (row: ChannelRumor) =>
              !isSearchStuck(community.idHex) && isAuthorOpen(community, given, row);
            const isStranger = (row: ChannelRumor) => !['counts', 'overdue'].includes(standing(row)) && !isOpen(row);
            const counts = (row: ChannelRumor) => !isRefused(row) && !isStranger(row);
            const known = mergeChannelRows(
              await queryChannelAppState(community.idHex, channel.idHex, sessionId, { counts, signal }),
            );
            // After a ban, the banned user can still write under another name until everybody has the new keys.
            const listed = queryClient.getQueryData<readonly ChannelRumor[]>(queryKey) ?? NO_ROWS;
            if (listed.some(isStranger)) setWithdrawals((count) => count + 1);
            const firstOpen = known.findIndex(isOpen);
            return firstOpen < 0 ? known : known.slice(0, firstOpen);
          }
        : skipToken,
    structuralSharing: shareRowsByRumorId,
  });
  // An old app must show what was done in it, so the history is loaded.
  useAwaitedHistories(channel ? [channel.idHex] : []);
  useWireScopes((scopes) => {
    // The guestbook determines whose updates count.
    const channelScopes = [channelScope(idHex), channelHistoryScope(idHex), communityGuestbookScope(communityId)];
    if (!channelScopes.some((scope) => scopes.has(scope))) return;
    void queryClient.invalidateQueries({ queryKey });
  });

  /** The next update from here must be dated after this, because the last one may not be listed yet. */
  const minMs = useRef(0);

  const topic = sender && hasRealtimeNode() && isRealtimeTopicId(sessionId) ? sessionId : undefined;
  const realtime = useRealtimeChannel({
    topic,
    self,
    adverts: useChannelPeers(topic ? sender : undefined, isRefused),
    maxAdding: MAX_ADDING,
    announce(advert) {
      try {
        if (sender) sendChannelAppRumor(sender, encodePeerAdvert(advert), []).catch(() => {}); // Repeated later.
      } catch {
        // Users who may not write here can only receive.
      }
    },
  });
  return {
    ...realtime,
    withdrawals,
    // After a change of keys, an update may be sent again. It then has a new id, but the same date and content. The
    // date alone isn't unique, because other clients send several updates in one millisecond.
    stateUpdates: useStateUpdates(
      rows.map(({ author, content, ms, tags }) => ({ content, id: `${author} ${ms} ${content}`, tags })),
    ),
    sendState(payload, notes) {
      if (!sender) return;
      // The answer to a move must be dated after it, even if this device's clock is behind. Dates that are far ahead
      // are ignored.
      const latestMs = Math.max(minMs.current, rows.at(-1)?.ms ?? 0);
      minMs.current = latestMs < nowMs() + MAX_AHEAD_SECS * 1_000 ? latestMs + 1 : 0;
      const tags = stateTags(sessionId, notes);
      sendChannelAppRumor(sender, stateText(payload), tags, minMs.current).catch((error) =>
        toastUndone(error, { kind: APP_STATE_KIND, tags }),
      );
    },
  };
}
