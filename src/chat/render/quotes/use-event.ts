import { useQuery } from '@tanstack/react-query';
import type { NostrFilter, Rumor } from '#src/core/contracts/events.ts';
import { addressedEventKey, eventKey } from '#src/core/names/later-query-keys.ts';
import type { AddressCoordinate } from '#src/core/nostr/nip19.ts';
import { useNostr } from '#src/core/relay/nostr-provider.tsx';
import { useEventStore } from '#src/core/store/use-event-store.tsx';
import {
  discoverEventByReferences,
  firstNonNull,
  queryAuthorOutbox,
  queryHintedRelays,
  queryPool,
} from './find-event.ts';

const FOUND = {
  staleTime: 300_000,
  retry: false,
  // What the device has shows offline too.
  networkMode: 'always',
} as const;

interface EventSearch {
  /** Who may have written it, when its link does not say. */
  readonly fallbackAuthor?: string | undefined;
  /** Also asks whoever else has pointed at it. */
  readonly discover?: boolean;
}

/** An event by its id, from the device or else from relays; null when nobody has it. */
export function useEvent(
  eventId: string | undefined,
  hintRelays: readonly string[] = [],
  authorHint?: string,
  { fallbackAuthor, discover = false }: EventSearch = {},
) {
  const { nostr } = useNostr();
  const stored = useEventStore();
  const author = authorHint ?? fallbackAuthor;
  return useQuery({
    ...FOUND,
    queryKey: eventKey(eventId, hintRelays, author, discover),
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
      if (found) store.event(found).catch(() => {}); // It shows now; the next time it has to be looked for again.
      return found;
    },
  });
}

/** The newest edition at an address. Relays are asked first, since they may have a newer one than the device. */
export function useAddrEvent(address: AddressCoordinate | undefined, hintRelays: readonly string[] = []) {
  const { nostr } = useNostr();
  const stored = useEventStore();
  return useQuery({
    ...FOUND,
    queryKey: addressedEventKey(address?.kind, address?.pubkey, address?.identifier),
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
      if (found) store.event(found).catch(() => {}); // As above.
      const [kept = null] = found ? [found] : await store.query([filter], { signal }).catch(() => []);
      return kept;
    },
  });
}

function filterOf({ kind, pubkey, identifier }: AddressCoordinate): NostrFilter {
  // NIP-01: only these kinds have several events side by side, told apart by their identifier.
  const isAddressable = kind >= 30_000 && kind < 40_000;
  return { kinds: [kind], authors: [pubkey], limit: 1, ...(isAddressable && { '#d': [identifier] }) };
}
