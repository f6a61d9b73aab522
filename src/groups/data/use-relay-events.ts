import { skipToken, useQuery, useQueryClient } from '@tanstack/react-query';
import type { NostrFilter, Rumor } from '#src/core/contracts/events.ts';
import type { RelayUrl } from '#src/core/contracts/ids.ts';
import { useNostr } from '#src/core/relay/nostr-provider.tsx';
import { useEventStore } from '#src/core/store/use-event-store.tsx';
import { readFromRelay } from './read-from-relay.ts';

export interface RelayQuestion {
  readonly queryKey: readonly unknown[];
  readonly relay: RelayUrl | undefined;
  /** Without a filter, nothing is requested. */
  readonly filter: NostrFilter | undefined;
  /** See `RelayReading`. */
  readonly isWhole?: boolean;
  readonly withDeletions?: boolean;
  readonly freshMs: number;
  readonly refetchMs?: number;
  readonly refetchOnWindowFocus?: boolean;
}

/**
 * Returns the same array while it contains the same events. Compares them by id, because events never change and a
 * single one can list a hundred thousand people.
 */
function shareEvents(before: unknown, now: unknown): unknown {
  if (!Array.isArray(before) || !Array.isArray(now)) return now;
  const known = new Map(before.map((event: Rumor) => [event.id, event]));
  const events = now.map((event: Rumor) => known.get(event.id) ?? event);
  return events.length === before.length && events.every((event, at) => event === before[at]) ? before : events;
}

/**
 * The events of a relay that match a filter. Those on the device are returned immediately, and kept if the relay
 * doesn't answer.
 */
export function useRelayEvents({
  filter,
  freshMs,
  isWhole = false,
  queryKey,
  refetchMs,
  relay,
  withDeletions,
  ...more
}: RelayQuestion) {
  const { nostr } = useNostr();
  const eventStore = useEventStore();
  const queryClient = useQueryClient();
  const sources = { nostr, eventStore, queryClient };
  return useQuery({
    queryKey,
    queryFn:
      relay && filter
        ? ({ signal }) => readFromRelay({ ...sources, relay, filter, isWhole, withDeletions, queryKey, signal })
        : skipToken,
    staleTime: freshMs,
    refetchInterval: refetchMs,
    networkMode: 'always',
    structuralSharing: shareEvents,
    ...more,
  });
}
