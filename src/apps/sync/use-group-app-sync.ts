import { useQuery, useQueryClient } from '@tanstack/react-query';
import { useEffect, useEffectEvent, useRef, useState } from 'react';
import { base64ToBytes, bytesToBase64 } from '#src/core/base64.ts';
import { nowSeconds, steadyMs } from '#src/core/clock.ts';
import { isPublishQueuedError } from '#src/core/contracts/errors.ts';
import type { NostrEvent } from '#src/core/contracts/events.ts';
import type { RelayUrl } from '#src/core/contracts/ids.ts';
import { syncLog } from '#src/core/debug/sync-log.ts';
import { Listeners } from '#src/core/listeners.ts';
import { completeTemplate } from '#src/core/publish/publish-event.ts';
import { useNostrPublish } from '#src/core/publish/use-nostr-publish.ts';
import { reasonOf } from '#src/core/reason-of.ts';
import { useNostr } from '#src/core/relay/nostr-provider.tsx';
import { onRelaySocketOpen } from '#src/core/relay/relay-pool.ts';
import { useCurrentUser } from '#src/accounts/login/current-user.ts';
import { signalSigner } from '#src/accounts/signers/signal-signer.ts';
import { dateAfter } from '#src/chat/conversation/date-after.ts';
import { shareRowsById } from '#src/chat/timeline/fold/share-rows.ts';
import type { ChatScope } from '#src/chat/timeline/room/chat-scope.ts';
import { APP_STATE_KIND } from '#src/community/protocol/kinds.ts';
import { requireShortEnough } from '#src/community/sync/send/send-refusals.ts';
import { toastUndone } from '#src/community/sync/send/toast-undone.ts';
import { placeInSecond } from '#src/dm/protocol/rumor.ts';
import { compareByTime } from '#src/groups/model/compare-by-time.ts';
import type { MiniAppSync } from '../types.ts';
import { APP_QUERY_OPTIONS, stateTags, stateText } from './state-update.ts';
import { useStateUpdates } from './use-state-updates.ts';

const GROUP_APP_STATE_KIND = 9450;
/** Relays forward it without storing it. */
const GROUP_APP_REALTIME_KIND = 24_450;
const MAX_UPDATES = 500;
/** Updates that are dated further ahead would always stay the newest. */
const MAX_AHEAD_SECS = 3_600;
const TIMEOUT_MS = 8_000;
/** Limited, because each real-time message is signed. */
const MAX_SIGNED_A_SECOND = 10;
const NO_EVENTS: readonly NostrEvent[] = [];

const groupAppStateKey = (relay: RelayUrl, groupId: string, sessionId: string) =>
  ['nip29', 'app-state', relay, groupId, sessionId] as const;

/** Synchronises an app in a relay group. The relay also forwards real-time data. */
export function useGroupAppSync(
  { groupId, relayUrl }: ChatScope & { readonly kind: 'nip29' },
  sessionId: string,
): MiniAppSync {
  const { nostr } = useNostr();
  const queryClient = useQueryClient();
  const { user } = useCurrentUser();
  const { mutateAsync: publish } = useNostrPublish();
  const [arrivals] = useState(() => new Listeners<[bytes: Uint8Array]>());
  const queryKey = groupAppStateKey(relayUrl, groupId, sessionId);
  // If reading fails, the last list is kept.
  const { data: events = NO_EVENTS } = useQuery({
    ...APP_QUERY_OPTIONS,
    queryKey,
    queryFn: async ({ signal }) => {
      const filter = {
        kinds: [GROUP_APP_STATE_KIND],
        '#h': [groupId],
        '#i': [sessionId],
        until: nowSeconds() + MAX_AHEAD_SECS,
        limit: MAX_UPDATES,
      };
      const found = await nostr.relay(relayUrl).queryStrict([filter], { signal, timeoutMs: TIMEOUT_MS });
      return found.toSorted(byDate);
    },
    structuralSharing: shareRowsById,
  });
  const add = (event: NostrEvent) =>
    queryClient.setQueryData<readonly NostrEvent[]>(queryKey, (known = NO_EVENTS) =>
      known.some(({ id }) => id === event.id) ? known : [...known, event].toSorted(byDate),
    );
  const take = useEffectEvent((event: NostrEvent) => {
    if (event.kind === GROUP_APP_STATE_KIND) add(event);
    else if (event.pubkey !== user?.pubkey) arrivals.notify(base64ToBytes(event.content));
  });
  const readMissed = useEffectEvent((relay: string) => {
    const isMissing = relay === relayUrl && queryClient.getQueryState(queryKey)?.status === 'error';
    if (isMissing) void queryClient.invalidateQueries({ queryKey });
  });
  useEffect(() => onRelaySocketOpen((relay) => readMissed(relay)), []);
  useEffect(() => {
    const end = new AbortController();
    const kinds = [GROUP_APP_STATE_KIND, GROUP_APP_REALTIME_KIND];
    const filter = { kinds, '#h': [groupId], '#i': [sessionId], since: nowSeconds() };
    const follow = async () => {
      const options = { signal: end.signal, isLasting: true, cache: false };
      for await (const message of nostr.relay(relayUrl).req([filter], options)) {
        if (message[0] !== 'EVENT') continue;
        try {
          take(message[2]);
        } catch {
          // The content isn't valid Base64.
        }
      }
    };
    follow().catch(() => {}); // The list is refreshed every minute.
    return () => end.abort();
  }, [nostr, relayUrl, groupId, sessionId]);

  /** The last update from here, which may not be listed yet: its date, and its position within that second. */
  const sent = useRef({ secs: 0, place: 0 });

  const signedMs = useRef<readonly number[]>([]);
  const sendNow = async (bytes: Uint8Array) => {
    const nowMs = steadyMs();
    const lately = signedMs.current.filter((ms) => nowMs - ms < 1_000);
    if (!user || lately.length >= MAX_SIGNED_A_SECOND) return;
    signedMs.current = [...lately, nowMs];
    const tags = [
      ['h', groupId],
      ['i', sessionId],
    ];
    const template = { kind: GROUP_APP_REALTIME_KIND, content: bytesToBase64(bytes), tags };
    const event = await signalSigner(user).signEvent(completeTemplate(template, nowSeconds()));
    await nostr.relay(relayUrl).event(event, { signal: AbortSignal.timeout(TIMEOUT_MS) });
  };
  return {
    stateUpdates: useStateUpdates(events),
    onRealtime: (listener) => arrivals.subscribe(listener),
    // Late data is useless, so it isn't sent through the outbox.
    sendRealtime: (bytes) =>
      void sendNow(bytes).catch((error) => syncLog('apps', `data were not sent: ${reasonOf(error)}`)),
    sendState(payload, notes) {
      if (!user) return;
      // The answer to a move must be dated after it, even within the same second.
      const secs = dateAfter(Math.max(sent.current.secs, events.at(-1)?.created_at ?? 0));
      const place = secs === sent.current.secs ? Math.min(999, sent.current.place + 1) : 0;
      sent.current = { secs, place };
      const request = {
        kind: GROUP_APP_STATE_KIND,
        content: stateText(payload),
        tags: [['h', groupId], ...stateTags(sessionId, notes), ...(place > 0 ? [['ms', `${place}`]] : [])],
        relay: relayUrl,
        created_at: secs,
      };
      const { pubkey } = user;
      requireShortEnough({ ...completeTemplate(request, nowSeconds()), pubkey, id: pubkey });
      publish({ ...request, onSigned: add }).catch((error) => {
        if (!isPublishQueuedError(error)) toastUndone(error, { ...request, kind: APP_STATE_KIND });
      });
    },
  };
}

/** Updates sent by one user within the same second have a tag with their order. */
const byDate = (a: NostrEvent, b: NostrEvent): number =>
  a.created_at - b.created_at || (placeInSecond(a) ?? 0) - (placeInSecond(b) ?? 0) || compareByTime(a, b);
