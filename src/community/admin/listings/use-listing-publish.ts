import { isPublishQueuedError } from '#src/core/contracts/errors.ts';
import type { NostrEvent } from '#src/core/contracts/events.ts';
import { useNostrPublish } from '#src/core/publish/use-nostr-publish.ts';
import type { ListingRequest } from './listing-events.ts';
import { useDiscoverRelays } from './use-discover-relays.ts';

/** For Discover's relays, each of them. Resolves also when the event is safe here and still waits for its relays. */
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
