import { isPublishQueuedError } from '#src/core/contracts/errors.ts';
import type { NostrEvent } from '#src/core/contracts/events.ts';
import { useNostrPublish } from '#src/core/publish/use-nostr-publish.ts';
import type { ListingRequest } from './listing-events.ts';
import { useDiscoverRelays } from './use-discover-relays.ts';

/** Publishes an event to all relays of Discover. Also resolves if it is stored and still waits for some relays. */
export function useListingPublish(): (request: ListingRequest) => Promise<NostrEvent> {
  const { mutateAsync: publish } = useNostrPublish();
  const relays = useDiscoverRelays();
  return async (request) => {
    try {
      return await publish({ ...request, relays });
    } catch (error) {
      if (!isPublishQueuedError(error)) throw error;
      return error.event;
    }
  };
}
