import { useQueries, useQueryClient } from '@tanstack/react-query';
import { useContext } from 'react';
import { useMuteList } from '#src/accounts/lists/mutes/use-mute-list.ts';
import { useReadState } from '#src/accounts/read-marks/read-state-context.ts';
import { groupReadKey } from '#src/core/names/room-keys.ts';
import { groupScope } from '#src/core/names/wire-scopes.ts';
import { CurrentUserContext } from '#src/core/publish/current-user-context.ts';
import { useNostr } from '#src/core/relay/nostr-provider.tsx';
import { useEventStore } from '#src/core/store/use-event-store.tsx';
import { addStored, readFromRelay } from '../data/read-from-relay.ts';
import { useGatheredScopes } from '../data/use-gathered-scopes.ts';
import { foldRelayInbox, mentionsFilter, type RelayInboxItem } from '../model/relay-inbox.ts';
import type { RelayGroup } from '../types.ts';
import type { JoinedServer } from './joined-servers.ts';
import { useJoinedServers } from './use-joined-servers.ts';

export interface GroupMention extends Pick<RelayInboxItem, 'event' | 'unread'> {
  readonly group: RelayGroup;
  readonly serverName: string;
}

const FRESH_MS = 60_000;

/** The messages that mention the signed-in account, in all groups of its servers. */
export function useGroupMentions(): readonly GroupMention[] {
  const { nostr } = useNostr();
  const eventStore = useEventStore();
  const queryClient = useQueryClient();
  const me = useContext(CurrentUserContext).user?.pubkey ?? '';
  const { mutedPubkeys } = useMuteList();
  const { readState } = useReadState();
  const servers = useJoinedServers();
  const reading = { eventStore, queryClient, filter: mentionsFilter(me), withDeletions: true };
  const keyOf = ({ relay }: JoinedServer) => ['nip29', 'mentions', relay, me];

  const answers = useQueries({
    queries: servers.map((server) => {
      const [relay, queryKey] = [server.relay, keyOf(server)];
      return {
        queryKey,
        queryFn: ({ signal }: { signal: AbortSignal }) =>
          readFromRelay({ ...reading, nostr, relay, isWhole: false, queryKey, signal }),
        staleTime: FRESH_MS,
      };
    }),
  });
  useGatheredScopes((scopes) => {
    for (const server of servers) {
      if (!server.groups.some(({ id }) => scopes.has(groupScope(id)))) continue;
      void addStored({ ...reading, queryKey: keyOf(server), relay: server.relay });
    }
  });

  return servers.flatMap(({ groups, name: serverName, relay }, at) => {
    const groupIds = groups.map(({ id }) => id);
    const lastReadSecs = (id: string) => readState[groupReadKey(relay, id)] ?? 0;
    const { items } = foldRelayInbox(answers[at]?.data ?? [], { me, groupIds, mutedPubkeys, lastReadSecs });
    return items.flatMap(({ event, groupId, unread }) => {
      const group = groups.find(({ id }) => id === groupId);
      return group ? { event, unread, group, serverName } : [];
    });
  });
}
