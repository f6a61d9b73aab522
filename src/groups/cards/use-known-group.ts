import { useQuery } from '@tanstack/react-query';
import type { RelayUrl } from '#src/core/contracts/ids.ts';
import { GROUP_METADATA_KIND } from '#src/core/nostr/kinds.ts';
import { NO_RETRY_QUERY_OPTIONS } from '#src/core/query-options.ts';
import { relayInfos } from '#src/core/relay/relay-info.ts';
import { useEventStore } from '#src/core/store/use-event-store.tsx';
import { readStored } from '../data/read-from-relay.ts';
import { relayGroupsFromEvents } from '../model/relay-group.ts';
import { relayKeyOf, signedByRelay } from '../model/relay-key.ts';
import type { RelayGroup } from '../types.ts';

/** Groups that the device doesn't know yet may be there at the next visit. */
const STALE_MS = 300_000;

/** A group as stored on this device. Doesn't query any relay. */
export function useKnownGroup(relay: RelayUrl, groupId: string): RelayGroup | undefined {
  const eventStore = useEventStore();
  const { data } = useQuery({
    ...NO_RETRY_QUERY_OPTIONS,
    queryKey: ['self-link-nip29-meta', relay, groupId],
    queryFn: async () => {
      await relayInfos.ready();
      const filter = { kinds: [GROUP_METADATA_KIND], '#d': [groupId] };
      const events = signedByRelay(
        await readStored({ eventStore, relay }, [filter]),
        relayKeyOf(relayInfos.get(relay)),
      );
      return relayGroupsFromEvents(events, relay)[0] ?? null;
    },
    enabled: groupId !== '',
    staleTime: STALE_MS,
  });
  return data ?? undefined;
}
