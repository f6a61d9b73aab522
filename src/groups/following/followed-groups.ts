import { keepPreviousData, skipToken, useQuery, useQueryClient } from '@tanstack/react-query';
import { useContext, useEffect, useEffectEvent, useSyncExternalStore } from 'react';
import { useCachedGroups } from '#src/accounts/lists/groups/group-list-copy.ts';
import { useUserGroupListMutation } from '#src/accounts/lists/groups/use-user-group-list.ts';
import { useMuteList } from '#src/accounts/lists/mutes/use-mute-list.ts';
import { useReadMarker } from '#src/accounts/read-marks/read-state-context.ts';
import type { Pubkey, RelayUrl } from '#src/core/contracts/ids.ts';
import { groupReadKey } from '#src/core/names/room-keys.ts';
import { CurrentUserContext } from '#src/core/publish/current-user-context.ts';
import { NO_RETRY_QUERY_OPTIONS } from '#src/core/query-options.ts';
import { useNostr } from '#src/core/relay/nostr-provider.tsx';
import { relayInfos } from '#src/core/relay/relay-info.ts';
import { useEventStore } from '#src/core/store/use-event-store.tsx';
import { groupWireInputs, type WireGroup } from '#src/core/wire/room-inputs.ts';
import { countWireFocusChanges, subscribeWireFocus } from '#src/core/wire/wire-focus.ts';
import { setWireInputs } from '#src/core/wire/wire-inputs.ts';
import { markVelkHost } from '#src/media/sources/workspace-media.ts';
import { useMutes } from '#src/community/admin/use-mutes.ts';
import { finishNewGroups } from '../data/new-groups.ts';
import { readStored } from '../data/read-from-relay.ts';
import { groupsOnRelay } from '../model/relay-group.ts';
import { catchUpWithServer } from './catch-up-with-server.ts';
import { foldGroupUnread, unreadFilters } from './group-unread.ts';
import { type FollowedServer, planFollowedGroups } from './plan-followed-groups.ts';
import { useJoinedServers } from './use-joined-servers.ts';
import { watchGroupMessages } from './watch-group-messages.ts';

const FEATURE = 'relay groups';
const STALE_MS = 30_000;
const REFRESH_MS = 120_000;
const NONE: readonly WireGroup[] = [];

/** Keeps the groups of the account's servers up to date while their pages are closed. */
export function FollowedGroups(): null {
  const { nostr } = useNostr();
  const eventStore = useEventStore();
  const self = useContext(CurrentUserContext).user?.pubkey;
  const servers = useFollowedServers(self);
  const hasUnread = useHasUnread();
  const focusCount = useSyncExternalStore(subscribeWireFocus, countWireFocusChanges);
  const { data: groups = NONE } = useQuery({
    ...NO_RETRY_QUERY_OPTIONS,
    queryKey: ['wire', 'nip29-groups', self, servers, focusCount],
    queryFn: self
      ? () =>
          planFollowedGroups(servers, {
            self,
            hasUnread,
            onBack: ({ groupIds, relay }) => void catchUpWithServer({ nostr, eventStore }, relay, groupIds),
          })
      : skipToken,
    staleTime: STALE_MS,
    refetchInterval: REFRESH_MS,
    placeholderData: keepPreviousData,
  });

  useEffect(() => setWireInputs(FEATURE, groupWireInputs(groups)), [groups]);
  useEffect(() => () => setWireInputs(FEATURE, []), []);
  const isFollowed = useEffectEvent((relay: RelayUrl, groupId: string) =>
    groups.some((group) => group.relay === relay && group.id === groupId),
  );
  useEffect(
    () =>
      self
        ? watchGroupMessages({ self, eventStore, isFollowed: (relay, groupId) => isFollowed(relay, groupId) })
        : undefined,
    [eventStore, self],
  );
  useNewGroupsOfLastPage();
  // Images from these servers are shown on other pages too.
  useEffect(() => servers.forEach(({ isVelk, relay }) => isVelk && markVelkHost(relay)), [servers]);
  return null;
}

function useNewGroupsOfLastPage(): void {
  const { nostr } = useNostr();
  const eventStore = useEventStore();
  const queryClient = useQueryClient();
  const { user } = useContext(CurrentUserContext);
  const { mutateAsync: changeList } = useUserGroupListMutation();
  const finish = useEffectEvent(() => finishNewGroups({ nostr, eventStore, queryClient, user, changeList }));
  const self = user?.pubkey;
  useEffect(() => {
    if (self) void finish();
  }, [self]);
}

/** Includes the account's groups that their relay doesn't list for everyone. */
function useFollowedServers(self: Pubkey | undefined): readonly FollowedServer[] {
  const servers = useJoinedServers();
  const listed = useCachedGroups(self);
  return servers.map(({ groups, isVelk, relay }) => {
    const ids = [...groups, ...groupsOnRelay(listed, relay)].map(({ id }) => id);
    return { relay, isVelk, groupIds: [...new Set(ids)].toSorted() };
  });
}

function useHasUnread() {
  const eventStore = useEventStore();
  const me = useContext(CurrentUserContext).user?.pubkey ?? '';
  const { mutedPubkeys } = useMuteList();
  const { isChannelMuted } = useMutes();
  const { lastReadNow } = useReadMarker();
  return async ({ groupIds, relay }: FollowedServer): Promise<boolean> => {
    const events = await readStored({ eventStore, relay }, unreadFilters(groupIds, me));
    const lastReadSecs = (id: string) => lastReadNow(groupReadKey(relay, id));
    const unread = foldGroupUnread(events, { me, groupIds, mutedPubkeys, lastReadSecs }, relayInfos.get(relay));
    return [...unread].some(([id, { mention }]) => mention || !isChannelMuted(relay, id));
  };
}
