import { useQuery } from '@tanstack/react-query';
import type { NostrFilter, Rumor } from '#src/core/contracts/events.ts';
import type { RelayPool } from '#src/core/contracts/relay.ts';
import type { AddressCoordinate } from '#src/core/nostr/nip19.ts';
import { useNostr } from '#src/core/relay/nostr-provider.tsx';
import { holdsRelays, waitingGuest, type IsRelayHeld } from '#src/core/relay/waiting-guest.ts';
import { useEventStore } from '#src/core/store/use-event-store.tsx';
import {
  type EventPool,
  discoverEventByReferences,
  firstNonNull,
  queryAuthorOutbox,
  queryHintedRelays,
  queryPool,
} from './find-event.ts';

/**
 * An event that a text refers to, or null. The relays and author are part of the key because they affect whether it is
 * found.
 */
const eventKey = (id = '', relays: readonly string[] = [], author = '', isSearched = false, isCareful = false) =>
  ['event', id, relays, author, isSearched, isCareful] as const;
/** The newest edition of an addressable event, or null. */
const addressedEventKey = (kind = 0, pubkey = '', identifier = '', isCareful = false) =>
  ['addr-event', kind, pubkey, identifier, isCareful] as const;

const FOUND = {
  staleTime: 300_000,
  retry: false,
  // Events stored on the device are available offline.
  networkMode: 'always',
} as const;

interface EventSearch {
  /** The likely author if the link doesn't name one. */
  readonly fallbackAuthor?: string | undefined;
  /** Also searches with the help of other events that refer to it. */
  readonly discover?: boolean;
  readonly isRelayHeld?: IsRelayHeld | undefined;
}

/** Relays that only the message or its author names are contacted only if the user allows it. */
const carefulPool = (pool: RelayPool, isHeld: IsRelayHeld | undefined): EventPool => ({
  query: (filters, options) => pool.query(filters, options),
  asGuest: waitingGuest(pool, isHeld),
});

/** An event by id, from the device or from relays; null if it isn't found. */
export function useEvent(
  eventId: string | undefined,
  hintRelays: readonly string[] = [],
  authorHint?: string,
  { fallbackAuthor, discover = false, isRelayHeld }: EventSearch = {},
) {
  const nostr = carefulPool(useNostr().nostr, isRelayHeld);
  const stored = useEventStore();
  const author = authorHint ?? fallbackAuthor;
  return useQuery({
    ...FOUND,
    queryKey: eventKey(eventId, hintRelays, author, discover, holdsRelays(isRelayHeld)),
    enabled: !!eventId,
    queryFn: async ({ signal }): Promise<Rumor | null> => {
      if (!eventId) return null;
      const filter = { ids: [eventId], limit: 1 };
      const store = await stored;
      const [kept] = await store.query([filter], { signal }).catch(() => []);
      if (kept) return kept;
      const answer = await queryPool(nostr, filter, signal);
      if (answer) return answer;
      const found =
        (await firstNonNull([
          queryHintedRelays(nostr, hintRelays, filter, signal),
          ...(author ? [queryAuthorOutbox(nostr, author, filter, signal)] : []),
        ])) ?? (discover ? await discoverEventByReferences(nostr, eventId, filter, signal) : null);
      if (found) store.event(found).catch(() => {}); // If storing fails, the event is searched again next time.
      return found;
    },
  });
}

/** The newest edition of an addressable event. Asks relays first, because they may have a newer one than the device. */
export function useAddrEvent(
  address: AddressCoordinate | undefined,
  hintRelays: readonly string[] = [],
  isRelayHeld?: IsRelayHeld,
) {
  const nostr = carefulPool(useNostr().nostr, isRelayHeld);
  const stored = useEventStore();
  return useQuery({
    ...FOUND,
    queryKey: addressedEventKey(address?.kind, address?.pubkey, address?.identifier, holdsRelays(isRelayHeld)),
    enabled: !!address,
    queryFn: async ({ signal }): Promise<Rumor | null> => {
      if (!address) return null;
      const filter = filterOf(address);
      const answer = await queryPool(nostr, filter, signal);
      if (answer) return answer;
      const found = await firstNonNull([
        queryAuthorOutbox(nostr, address.pubkey, filter, signal),
        queryHintedRelays(nostr, hintRelays, filter, signal),
      ]);
      const store = await stored;
      if (found) store.event(found).catch(() => {}); // Same as above.
      const [kept = null] = found ? [found] : await store.query([filter], { signal }).catch(() => []);
      return kept;
    },
  });
}

function filterOf({ kind, pubkey, identifier }: AddressCoordinate): NostrFilter {
  // Only these kinds have several events per author and kind, distinguished by their identifier (NIP-01).
  const isAddressable = kind >= 30_000 && kind < 40_000;
  return { kinds: [kind], authors: [pubkey], limit: 1, ...(isAddressable && { '#d': [identifier] }) };
}
