import { keepPreviousData, useQuery, useQueryClient } from '@tanstack/react-query';
import { useEffect } from 'react';
import { gitRootsScope } from '../../names/wire-scopes.ts';
import { NO_RETRY_QUERY_OPTIONS } from '../../query-options.ts';
import { useNostr } from '../../relay/nostr-provider.tsx';
import { subscribeWireScopes } from '../../store/wire-bus.ts';
import { useEventStore } from '../../store/use-event-store.tsx';
import { type FollowedTickets, readTicketRoots, type WireRepository } from './read-ticket-roots.ts';

const ticketRootsKey = (repositories: readonly WireRepository[]) =>
  [
    'wire',
    'git-ticket-roots',
    repositories.map(({ address, relays }) => [address.coordinate, ...relays].join()),
  ] as const;

const STALE_MS = 30_000;
const NONE: FollowedTickets = { roots: [], authors: [] };

/** The newest tickets of these repositories. Fetches them from the relays, and again when a new one arrives. */
export function useGitTicketRoots(repositories: readonly WireRepository[]): FollowedTickets {
  const { nostr: pool } = useNostr();
  const eventStore = useEventStore();
  const queryClient = useQueryClient();
  const queryKey = ticketRootsKey(repositories);
  const { data = NONE } = useQuery({
    ...NO_RETRY_QUERY_OPTIONS,
    queryKey,
    queryFn: async ({ signal }) => readTicketRoots({ pool, store: await eventStore, repositories, signal }),
    enabled: repositories.length > 0,
    staleTime: STALE_MS,
    placeholderData: keepPreviousData,
  });
  useEffect(
    () =>
      subscribeWireScopes((changed) => {
        if (!repositories.some(({ address }) => changed.has(gitRootsScope(address.coordinate)))) return;
        void queryClient.invalidateQueries({ queryKey: ticketRootsKey(repositories) }, { cancelRefetch: false });
      }),
    [queryClient, repositories],
  );
  return repositories.length > 0 ? data : NONE;
}
