import { useQueries, useQueryClient } from '@tanstack/react-query';
import { useContext } from 'react';
import { useCachedGroupListServers, useCachedGroups } from '#src/accounts/lists/groups/group-list-copy.ts';
import { HAS_GROUP_PAGES } from '#src/core/config/build-config.ts';
import { normalizeRelayList } from '#src/core/config/relay-url.ts';
import { CurrentUserContext } from '#src/core/publish/current-user-context.ts';
import { useNostr } from '#src/core/relay/nostr-provider.tsx';
import { useEventStore } from '#src/core/store/use-event-store.tsx';
import { relayGroupsKey } from '../data/group-keys.ts';
import { groupsOnRelay } from '../model/relay-group.ts';
import { type JoinedServer, readJoinedServer } from './joined-servers.ts';

const FRESH_MS = 900_000;

/**
 * The servers that the signed-in account has joined, in the order of its list. Empty in builds without pages for them.
 */
export function useJoinedServers(): readonly JoinedServer[] {
  const { nostr } = useNostr();
  const eventStore = useEventStore();
  const queryClient = useQueryClient();
  const me = useContext(CurrentUserContext).user?.pubkey;
  const servers = normalizeRelayList(useCachedGroupListServers(HAS_GROUP_PAGES ? me : undefined));
  const listed = useCachedGroups(me);
  return useQueries({
    queries: servers.map((relay) => {
      // Has the prefix of the relay's other queries, so that it is invalidated with them when a group was created or
      // deleted.
      const queryKey = [...relayGroupsKey(relay), 'joined', me];
      const onStored = (server: JoinedServer) => {
        if (!queryClient.getQueryData(queryKey)) queryClient.setQueryData(queryKey, server);
      };
      const listedIds = groupsOnRelay(listed, relay).map(({ id }) => id);
      return {
        queryKey,
        queryFn: ({ signal }: { signal: AbortSignal }) =>
          readJoinedServer({ nostr, eventStore, relay, queryClient, listedIds, onStored, signal }),
        staleTime: FRESH_MS,
        refetchInterval: FRESH_MS,
        refetchOnReconnect: false,
        networkMode: 'always' as const,
      };
    }),
    combine: joinAnswers,
  });
}

/** A constant function, so that `useQueries` returns the same array while nothing in it changes. */
const joinAnswers = (answers: readonly { readonly data: JoinedServer | undefined }[]): readonly JoinedServer[] =>
  answers.flatMap(({ data }) => data ?? []);
