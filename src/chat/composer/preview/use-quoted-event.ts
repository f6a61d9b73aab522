import { useQuery } from '@tanstack/react-query';
import type { NostrFilter } from '#src/core/contracts/events.ts';
import { quotedEventKey } from '#src/core/names/query-keys.ts';
import { useNostr } from '#src/core/relay/nostr-provider.tsx';
import { useEventStore } from '#src/core/store/use-event-store.tsx';
import type { QuoteEmbed } from '../quoted-references.ts';

const RELAYS_TIMEOUT_MS = 5_000;
const STALE_MS = 300_000;

/** The event that a text points at, from the device or else from the relays that are connected; null for none. */
export function useQuotedEvent(quote: QuoteEmbed) {
  const { nostr } = useNostr();
  const store = useEventStore();
  return useQuery({
    queryKey: quotedEventKey(quote.value),
    queryFn: async ({ signal }) => {
      const filter = filterOf(quote);
      const [kept] = await (await store).query([filter], { signal });
      if (kept) return kept;
      const deadline = AbortSignal.any([signal, AbortSignal.timeout(RELAYS_TIMEOUT_MS)]);
      const [found = null] = await nostr.query([filter], { signal: deadline });
      return found;
    },
    staleTime: STALE_MS,
    retry: false,
    // What the device has shows offline too.
    networkMode: 'always',
  });
}

function filterOf(quote: QuoteEmbed): NostrFilter {
  if (quote.type !== 'naddr') return { ids: [quote.eventId], limit: 1 };
  const { identifier, kind, pubkey } = quote;
  // NIP-01: only these kinds have several editions side by side, told apart by their identifier.
  const isAddressable = kind >= 30_000 && kind < 40_000;
  return { kinds: [kind], authors: [pubkey], limit: 1, ...(isAddressable && { '#d': [identifier] }) };
}
