import { useMutation } from '@tanstack/react-query';
import { useContext } from 'react';
import { isPublishQueuedError } from '../contracts/errors.ts';
import type { NostrEvent } from '../contracts/events.ts';
import { useNostr } from '../relay/nostr-provider.tsx';
import { useEventStore } from '../store/use-event-store.tsx';
import { CurrentUserContext } from './current-user-context.ts';
import { publishEvent, republishEvent, type PublishRequest } from './publish-event.ts';

// By default, an offline mutation would wait unsigned in memory and be lost with the page. The outbox does the waiting
// instead.
const OFFLINE_TOO = { networkMode: 'always' } as const;

/** Publishes as the signed-in account. */
export function useNostrPublish() {
  const { nostr } = useNostr();
  const eventStore = useEventStore();
  const { user } = useContext(CurrentUserContext);
  return useMutation({
    ...OFFLINE_TOO,
    mutationFn: (request: PublishRequest) => publishEvent({ nostr, eventStore, user }, request),
    onError: (error) => {
      if (!isPublishQueuedError(error)) console.error('Failed to publish event:', error);
    },
  });
}

/** Sends a signed event again, unchanged, to one relay or to the account's relays. */
export function useRepublish() {
  const { nostr } = useNostr();
  const { user } = useContext(CurrentUserContext);
  return useMutation({
    ...OFFLINE_TOO,
    mutationFn: (request: { event: NostrEvent; relay?: string }) => republishEvent({ nostr, user }, request),
  });
}
