import { useQuery, useQueryClient } from '@tanstack/react-query';
import type { RelayUrl } from '#src/core/contracts/ids.ts';
import { groupScope } from '#src/core/names/wire-scopes.ts';
import { VELK_CANVAS_KIND } from '#src/core/nostr/velk-kinds.ts';
import { useNostr } from '#src/core/relay/nostr-provider.tsx';
import { useEventStore } from '#src/core/store/use-event-store.tsx';
import { useGatheredScopes } from '../data/use-gathered-scopes.ts';

const FRESH_MS = 60_000;
const TIMEOUT_MS = 8_000;

/**
 * The newest version of a channel's document; null if there is none. If the relay doesn't answer, the device's copy is
 * used.
 */
export function useVelkCanvas(relayUrl: RelayUrl, channelId: string) {
  const { nostr } = useNostr();
  const eventStore = useEventStore();
  const client = useQueryClient();
  const queryKey = ['velk', 'canvas', relayUrl, channelId];
  useGatheredScopes((scopes) => {
    if (scopes.has(groupScope(channelId))) void client.invalidateQueries({ queryKey });
  });
  return useQuery({
    queryKey,
    queryFn: async ({ signal }) => {
      const filters = [{ kinds: [VELK_CANVAS_KIND], '#h': [channelId], limit: 5 }];
      const [found, stored] = await Promise.allSettled([
        nostr.relay(relayUrl).queryStrict(filters, { signal, timeoutMs: TIMEOUT_MS }),
        eventStore.then((store) => store.query(filters, { relay: relayUrl })),
      ]);
      const editions = [found, stored].flatMap((answer) => (answer.status === 'fulfilled' ? answer.value : []));
      if (editions.length === 0 && found.status === 'rejected') throw found.reason;
      return editions.toSorted((a, b) => b.created_at - a.created_at)[0] ?? null;
    },
    staleTime: FRESH_MS,
    networkMode: 'always',
  });
}
