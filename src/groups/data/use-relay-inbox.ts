import { useQueryClient } from '@tanstack/react-query';
import { useContext } from 'react';
import { useMuteList } from '#src/accounts/lists/mutes/use-mute-list.ts';
import { useReadState } from '#src/accounts/read-marks/read-state-context.ts';
import type { RelayUrl } from '#src/core/contracts/ids.ts';
import { groupScope } from '#src/core/names/wire-scopes.ts';
import { groupReadKey } from '#src/core/names/room-keys.ts';
import { CurrentUserContext } from '#src/core/publish/current-user-context.ts';
import { useEventStore } from '#src/core/store/use-event-store.tsx';
import { foldRelayInbox, mentionsFilter, type RelayInbox } from '../model/relay-inbox.ts';
import { addStored } from './read-from-relay.ts';
import { useGatheredScopes } from './use-gathered-scopes.ts';
import { useRelayEvents } from './use-relay-events.ts';

const EMPTY: RelayInbox = { items: [], unreadCount: 0 };

/** The messages in these groups of a relay that mention the signed-in account. */
export function useRelayInbox(relayUrl: RelayUrl | undefined, groupIds: readonly string[]): RelayInbox {
  const queryClient = useQueryClient();
  const eventStore = useEventStore();
  const me = useContext(CurrentUserContext).user?.pubkey;
  const { mutedPubkeys } = useMuteList();
  const { readState } = useReadState();
  const queryKey = ['nip29', 'inbox', relayUrl, groupIds.toSorted().join(), me];
  const filter = me && groupIds.length > 0 ? mentionsFilter(me) : undefined;
  const { data: events } = useRelayEvents({
    queryKey,
    relay: relayUrl,
    filter,
    withDeletions: true,
    freshMs: 10_000,
    refetchMs: 60_000,
    refetchOnWindowFocus: true,
  });
  useGatheredScopes((scopes) => {
    if (!relayUrl || !filter || !groupIds.some((id) => scopes.has(groupScope(id)))) return;
    void addStored({ eventStore, filter, queryClient, queryKey, relay: relayUrl, withDeletions: true });
  });
  if (!events || !relayUrl || !me) return EMPTY;
  const lastReadSecs = (groupId: string) => readState[groupReadKey(relayUrl, groupId)] ?? 0;
  return foldRelayInbox(events, { groupIds, lastReadSecs, me, mutedPubkeys });
}
