import { keepPreviousData, useQuery, useQueryClient } from '@tanstack/react-query';
import { useEffect } from 'react';
import { gitScope } from '#src/core/names/wire-scopes.ts';
import type { RepositoryAddress } from '#src/core/nostr/repository-address.ts';
import { NO_RETRY_QUERY_OPTIONS } from '#src/core/query-options.ts';
import { subscribeWireScopes } from '#src/core/store/wire-bus.ts';
import { useEventStore } from '#src/core/store/use-event-store.tsx';
import { shareRowsById } from '#src/chat/timeline/fold/share-rows.ts';
import { type GitEvents, readGitEvents } from './read-git-events.ts';

/** The stored events of these repositories. */
const gitEventsKey = (coordinates: readonly string[], maxTickets: number, withRuns: boolean) =>
  ['git', 'events', coordinates.join('|'), maxTickets, withRuns] as const;

/** Events arrive in bursts. */
const REREAD_MS = 400;
const NONE: GitEvents = { events: [], isCut: false };

interface GitQuery {
  readonly maxTickets: number;
  readonly withRuns?: boolean;
}

/** Reads the stored events, again after each change in one of the repositories. */
export function useGitEvents(addresses: readonly RepositoryAddress[], { maxTickets, withRuns = false }: GitQuery) {
  const eventStore = useEventStore();
  const queryClient = useQueryClient();
  const byCoordinate = new Map(addresses.map((address) => [address.coordinate, address]));
  const coordinates = [...byCoordinate.keys()].toSorted();
  const all = coordinates.join('|');
  const { data, isPending } = useQuery({
    ...NO_RETRY_QUERY_OPTIONS,
    queryKey: gitEventsKey(coordinates, maxTickets, withRuns),
    queryFn: async ({ signal }) =>
      readGitEvents(await eventStore, { addresses: [...byCoordinate.values()], maxTickets, withRuns }, signal),
    enabled: coordinates.length > 0,
    // Changes aren't tracked while no component shows the repositories.
    staleTime: 0,
    placeholderData: keepPreviousData,
    structuralSharing: keepKnown,
  });
  useEffect(() => {
    if (!all) return undefined;
    const scopes = new Set(all.split('|').map(gitScope));
    let timer: ReturnType<typeof setTimeout> | undefined;
    const reread = () => {
      timer = undefined;
      void queryClient.invalidateQueries({ queryKey: gitEventsKey(all.split('|'), maxTickets, withRuns) });
    };
    const stop = subscribeWireScopes((changed) => {
      if ([...changed].some((scope) => scopes.has(scope))) timer ??= setTimeout(reread, REREAD_MS);
    });
    return () => {
      clearTimeout(timer);
      stop();
    };
  }, [all, maxTickets, queryClient, withRuns]);
  return { ...(coordinates.length > 0 ? (data ?? NONE) : NONE), isLoading: coordinates.length > 0 && isPending };
}

/** Keeps the objects of unchanged events, so that results cached for them stay valid. */
function keepKnown(before: unknown, next: unknown): GitEvents {
  const [known, read] = [before as GitEvents | undefined, next as GitEvents];
  const events = shareRowsById(known?.events, read.events) as GitEvents['events'];
  return known?.events === events && known.isCut === read.isCut ? known : { ...read, events };
}
