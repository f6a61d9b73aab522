import { skipToken, useQuery, useQueryClient, type QueryClient } from '@tanstack/react-query';
import { useContext, useEffect } from 'react';
import { useUserGroupList } from '#src/accounts/lists/groups/use-user-group-list.ts';
import type { Pubkey, RelayUrl } from '#src/core/contracts/ids.ts';
import { GROUP_METADATA_KIND } from '#src/core/nostr/kinds.ts';
import { CurrentUserContext } from '#src/core/publish/current-user-context.ts';
import { useNostr } from '#src/core/relay/nostr-provider.tsx';
import type { RelayInfo } from '#src/core/relay/relay-info.ts';
import { relayInfoSoon, useRelayInfo } from '#src/core/relay/use-relay-info.ts';
import { useEventStore } from '#src/core/store/use-event-store.tsx';
import { groupMetadataFilters, groupsOnRelay, MAX_GROUPS, relayGroupsFromEvents } from '../model/relay-group.ts';
import { relayKeyOf, signedByRelay } from '../model/relay-key.ts';
import type { RelayGroup } from '../types.ts';
import { relayGroupsKey } from './group-keys.ts';
import { type GroupsAnswer, type GroupsReading, loadRelayGroups } from './load-relay-groups.ts';
import { readStored } from './read-from-relay.ts';

const HOUR_MS = 3_600_000;
const DAY_MS = 24 * HOUR_MS;

export interface RelayGroupsQuery {
  /** Sorted by name. Undefined until the device or the relay has returned something. */
  readonly data: readonly RelayGroup[] | undefined;
  readonly isLoading: boolean;
  readonly isFetching: boolean;
  readonly isError: boolean;
  readonly refetch: () => Promise<unknown>;
  readonly relayInfo: RelayInfo | undefined;
}

/**
 * The groups of a relay. They are loaded once and cached, so that users don't have to wait for them when they return.
 */
export function useRelayGroups(relayUrl: RelayUrl | undefined): RelayGroupsQuery {
  const { nostr } = useNostr();
  const eventStore = useEventStore();
  const queryClient = useQueryClient();
  const me = useContext(CurrentUserContext).user?.pubkey;
  const info = useRelayInfo(relayUrl);
  const relayKey = relayKeyOf(info.data);
  const { data: list } = useUserGroupList();
  const listedIds = relayUrl ? distinctIds(groupsOnRelay(list?.groups ?? [], relayUrl)) : [];
  const queryKey = [...relayGroupsKey(relayUrl), me ?? null];

  const query = useQuery({
    queryKey,
    queryFn: relayUrl
      ? ({ signal }) =>
          readGroups(queryClient, queryKey, { nostr, eventStore, relay: relayUrl, relayKey, listedIds, me, signal })
      : skipToken,
    staleTime: HOUR_MS,
    gcTime: DAY_MS,
    // Only if something has changed meanwhile.
    refetchOnMount: ({ state }) => state.isInvalidated,
    refetchOnReconnect: false,
    retry: 0,
    networkMode: 'always',
  });
  const { data: answer, isError, isFetching, isLoading, refetch } = query;

  const isOutdated =
    answer !== undefined &&
    ((relayKey !== undefined && answer.relayKey !== relayKey) ||
      listedIds.some((id) => !answer.listedIds.includes(id)));
  useEffect(() => {
    if (isOutdated) void refetch({ cancelRefetch: false });
    // `answer` is a dependency, so that each answer triggers one retry at most: a failing relay isn't queried
    // endlessly.
  }, [answer, isOutdated, refetch]);

  const isUnknown = answer === undefined;
  return {
    data: relayUrl && answer && relayGroupsFromEvents(signedByRelay(answer.events, relayKey), relayUrl),
    isLoading: isLoading || (isUnknown && info.isLoading),
    isFetching,
    isError: isError || (isUnknown && info.isError),
    refetch,
    relayInfo: info.data,
  };
}

const distinctIds = (groups: readonly { readonly id: string }[]): string[] =>
  [...new Set(groups.map(({ id }) => id))].sort();

/** Shows the groups stored on the device until the relay has answered. */
async function readGroups(
  queryClient: QueryClient,
  queryKey: readonly unknown[],
  reading: GroupsReading,
): Promise<GroupsAnswer> {
  const { listedIds, relay } = reading;
  const showStored = async (relayKey: Pubkey | undefined) => {
    if (queryClient.getQueryData(queryKey)) return;
    // A relay that is down doesn't state its key. Once it is known, groups signed with other keys disappear.
    const filters = relayKey
      ? groupMetadataFilters(relayKey, listedIds)
      : [{ kinds: [GROUP_METADATA_KIND], limit: MAX_GROUPS }, ...groupMetadataFilters(undefined, listedIds)];
    const events = await readStored(reading, filters);
    if (events.length === 0 || reading.signal.aborted || queryClient.getQueryData(queryKey)) return;
    queryClient.setQueryData<GroupsAnswer>(queryKey, { events, listedIds, relayKey });
  };
  await showStored(reading.relayKey);
  const relayKey = reading.relayKey ?? relayKeyOf(await relayInfoSoon(queryClient, relay));
  if (relayKey !== reading.relayKey) await showStored(relayKey);
  return loadRelayGroups({ ...reading, relayKey });
}
