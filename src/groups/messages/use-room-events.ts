import { hashKey, notifyManager, useQueryClient } from '@tanstack/react-query';
import { useEffect, useEffectEvent, useState, useSyncExternalStore } from 'react';
import type { NostrFilter } from '#src/core/contracts/events.ts';
import type { RelayUrl } from '#src/core/contracts/ids.ts';
import { useNostr } from '#src/core/relay/nostr-provider.tsx';
import { useEventStore } from '#src/core/store/use-event-store.tsx';
import type { TimelineMessage } from '#src/chat/timeline/fold/types.ts';
import { withRelated } from './merge-events.ts';
import { relatedKey } from './message-keys.ts';
import { isNew } from './new-messages.ts';
import { addEvents, cachedEvents } from './room-events.ts';
import { useSharedState } from './use-shared-state.ts';

const NONE: readonly TimelineMessage[] = [];
const TIMEOUT_MS = 8_000;

/** All cached events of the open conversation. Doesn't request any. */
export function useRoomEvents(messagesKey: readonly unknown[]): readonly TimelineMessage[] {
  const queryClient = useQueryClient();
  const hash = hashKey(messagesKey);
  const subscribe = (listener: () => void) => {
    const notify = notifyManager.batchCalls(listener);
    return queryClient.getQueryCache().subscribe(({ query }) => query.queryHash === hash && notify());
  };
  return useSyncExternalStore(subscribe, () => cachedEvents(queryClient, messagesKey));
}

interface RelatedQuestion {
  readonly relayUrl: RelayUrl;
  readonly groupId: string;
  readonly messagesKey: readonly unknown[];
  /** The messages on screen. */
  readonly ids: readonly string[];
  readonly filtersFor: (ids: readonly string[]) => readonly NostrFilter[];
}

/**
 * The events of the conversation, and those that refer to these messages. They are requested once per message; later
 * ones arrive with the conversation's live events.
 */
export function useRelatedEvents(question: RelatedQuestion): readonly TimelineMessage[] {
  const { groupId, ids, messagesKey, relayUrl } = question;
  const queryClient = useQueryClient();
  const { nostr } = useNostr();
  const eventStore = useEventStore();
  const events = useRoomEvents(messagesKey);
  const related = useSharedState(relatedKey(relayUrl, groupId), NONE);
  const [asked] = useState(() => new Set<string>());

  const ask = useEffectEvent(async () => {
    const unasked = ids.filter((id) => !asked.has(id));
    for (const id of unasked) asked.add(id);
    // Events that refer to a new message arrive live.
    const newest = new Set(events.filter(isNew).map(({ id }) => id));
    const fresh = unasked.filter((id) => !newest.has(id));
    if (fresh.length === 0) return;
    const filters = question.filtersFor(fresh);
    const take = (found: readonly TimelineMessage[]) =>
      void addEvents(queryClient, relatedKey(relayUrl, groupId), found);
    const reading = eventStore.then((store) => store.query(filters, { relay: relayUrl })).then(take);
    const asking = nostr
      .relay(relayUrl)
      .query(filters, { timeoutMs: TIMEOUT_MS })
      .then(take, () => {
        for (const id of fresh) asked.delete(id);
      });
    await Promise.allSettled([reading, asking]);
  });
  const idList = ids.join();
  useEffect(() => void ask(), [relayUrl, groupId, idList]);

  return withRelated(events, related.value);
}
