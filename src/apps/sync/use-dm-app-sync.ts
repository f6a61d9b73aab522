import { skipToken, useQuery, useQueryClient } from '@tanstack/react-query';
import { useSyncExternalStore } from 'react';
import { nowSeconds } from '#src/core/clock.ts';
import { dmThreadScope } from '#src/core/names/wire-scopes.ts';
import { isRealtimeTopicId } from '#src/core/realtime-topic.ts';
import { useCurrentUser } from '#src/accounts/login/current-user.ts';
import { shareRowsByRumorId } from '#src/chat/timeline/fold/share-rows.ts';
import { tagValue } from '#src/core/nostr/tags.ts';
import type { ChatScope } from '#src/chat/timeline/room/chat-scope.ts';
import { requireShortEnough } from '#src/community/sync/send/send-refusals.ts';
import { toastUndone } from '#src/community/sync/send/toast-undone.ts';
import { splitPeerKey } from '#src/dm/conversation-key.ts';
import { useDm17Conversation } from '#src/dm/conversation/use-dm17-conversation.ts';
import { appPeersOf, subscribeAppPeers } from '#src/dm/inbox/app-peers.ts';
import { useDm17Context } from '#src/dm/inbox/use-dm17-context.ts';
import { APP_UPDATE_KIND } from '#src/dm/protocol/kinds.ts';
import { buildDmRumor, dm17RowOf, placeInSecond } from '#src/dm/protocol/rumor.ts';
import { dm17ExternalContentTags } from '#src/dm/protocol/rumor-tags.ts';
import { subscribeDmOutbox, type UnsentDm, unsentDmsOf } from '#src/dm/send/dm-outbox.ts';
import { useDmDelivery } from '#src/dm/send/use-dm-delivery.ts';
import { queryDm17AppUpdates } from '#src/dm/store/conversation-rows.ts';
import type { Dm17RumorRow, DmConversationKey } from '#src/dm/types.ts';
import { useWireScopes } from '#src/shell/gestures/use-wire-scopes.ts';
import { hasRealtimeNode } from '../realtime/realtime-node.ts';
import { useRealtimeChannel } from '../realtime/use-realtime-channel.ts';
import type { MiniAppSync } from '../types.ts';
import { APP_QUERY_OPTIONS, stateText } from './state-update.ts';
import { announceDmPeer } from './announce-dm-peer.ts';
import { useStateUpdates } from './use-state-updates.ts';

const dmAppStateKey = (pubkey = '', conversation: string, sessionId: string) =>
  ['dm17', 'app-state', pubkey, conversation, sessionId] as const;

const MAX_ADDING = 4;
const NO_ROWS: readonly Dm17RumorRow[] = [];

/** Synchronises an app in a private conversation. */
export function useDmAppSync(scope: ChatScope & { readonly kind: 'dm' }, sessionId: string): MiniAppSync {
  const conversation = scope.conversation as DmConversationKey;
  const peers = splitPeerKey(conversation);
  const queryClient = useQueryClient();
  const self = useCurrentUser().user?.pubkey;
  const { sendWebxdc } = useDm17Conversation(conversation);
  const delivery = useDmDelivery(useDm17Context());
  const queryKey = dmAppStateKey(self, conversation, sessionId);
  const { data: rows = NO_ROWS } = useQuery({
    ...APP_QUERY_OPTIONS,
    queryKey,
    queryFn: self ? ({ signal }) => queryDm17AppUpdates(self, peers, sessionId, { signal }) : skipToken,
    structuralSharing: shareRowsByRumorId,
  });
  useWireScopes((scopes) => {
    if (scopes.has(dmThreadScope(conversation))) void queryClient.invalidateQueries({ queryKey });
  });
  const unsent = useSyncExternalStore(subscribeDmOutbox, () => unsentDmsOf(self, conversation));

  const hasOthers = peers.some((peer) => peer !== self);
  const topic = delivery && hasOthers && hasRealtimeNode() && isRealtimeTopicId(sessionId) ? sessionId : undefined;
  const realtime = useRealtimeChannel({
    topic,
    self,
    adverts: useSyncExternalStore(subscribeAppPeers, () => appPeersOf(conversation, sessionId)),
    maxAdding: MAX_ADDING,
    announce: (advert) => delivery && void announceDmPeer(delivery, peers, advert),
  });
  const updates = withUnsent(rows, unsent, sessionId);
  return {
    ...realtime,
    stateUpdates: useStateUpdates(updates.map(({ content, rumorId: id, tags }) => ({ content, id, tags }))),
    sendState(payload, notes) {
      if (!self) return;
      const content = stateText(payload);
      // Checks the length with all tags that the update can get.
      const tags = [...dm17ExternalContentTags(peers, sessionId, { ...notes, expiresAt: nowSeconds() }), ['ms', '999']];
      requireShortEnough(buildDmRumor({ kind: APP_UPDATE_KIND, content, tags, pubkey: self }));
      sendWebxdc(sessionId, content, { ...notes, lastUpdateSecs: updates.at(-1)?.createdAt }).catch((error) =>
        toastUndone(error, { kind: APP_UPDATE_KIND, tags }),
      );
    },
  };
}

/** Adds updates that haven't reached everyone, in their positions. */
function withUnsent(
  rows: readonly Dm17RumorRow[],
  unsent: readonly UnsentDm[],
  sessionId: string,
): readonly Dm17RumorRow[] {
  const known = new Set(rows.map(({ rumorId }) => rumorId));
  const waiting = unsent
    .flatMap(({ entry }) => entry.rumors.flatMap((rumor) => dm17RowOf(rumor, entry.viewer) ?? []))
    .filter(
      ({ kind, rumorId, tags }) => kind === APP_UPDATE_KIND && !known.has(rumorId) && tagValue(tags, 'i') === sessionId,
    );
  return [...rows, ...waiting].toSorted(byDate);
}

/** Updates sent by one user within the same second have a tag with their order. */
const byDate = (a: Dm17RumorRow, b: Dm17RumorRow): number =>
  a.createdAt - b.createdAt || (placeInSecond(a) ?? 0) - (placeInSecond(b) ?? 0) || (a.rumorId < b.rumorId ? -1 : 1);
