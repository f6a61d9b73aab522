import type { RelayUrl } from '#src/core/contracts/ids.ts';
import { DELETE_GROUP_KIND } from '../model/group-kinds.ts';
import { foldGroupState, GROUP_STATE_KINDS } from '../model/group-state.ts';
import { signedByRelay } from '../model/relay-key.ts';
import type { RelayGroupState } from '../types.ts';
import { groupKey } from './group-keys.ts';
import { useRelayEvents } from './use-relay-events.ts';
import { useRelayKey } from './use-relay-key.ts';

export interface GroupQuery {
  /** Undefined until the device or the relay has returned something. */
  readonly data: RelayGroupState | undefined;
  readonly isLoading: boolean;
}

/** The events with which a relay describes a group. */
export function useGroupEvents(relayUrl: RelayUrl | undefined, groupId: string | undefined) {
  const relayKey = useRelayKey(relayUrl);
  return useRelayEvents({
    queryKey: groupKey(relayUrl, groupId),
    relay: relayUrl,
    filter: groupId
      ? { kinds: GROUP_STATE_KINDS, '#d': [groupId], ...(relayKey && { authors: [relayKey] }) }
      : undefined,
    freshMs: 15_000,
    refetchMs: 30_000,
  });
}

/** A group's metadata, members and roles. */
export function useGroup(relayUrl: RelayUrl | undefined, groupId: string | undefined): GroupQuery {
  const relayKey = useRelayKey(relayUrl);
  const { data: events, isLoading } = useGroupEvents(relayUrl, groupId);
  const { data: ends = [] } = useRelayEvents({
    queryKey: [...groupKey(relayUrl, groupId), 'end'],
    relay: relayUrl,
    filter: groupId ? { kinds: [DELETE_GROUP_KIND], '#h': [groupId], limit: 1 } : undefined,
    freshMs: 15_000,
    refetchMs: 30_000,
  });
  // The device keeps events of a group that its relay has deleted, so everything before the deletion is ignored.
  const endSecs = Math.max(0, ...ends.map(({ created_at }) => created_at));
  const standing = signedByRelay(events ?? [], relayKey).filter(({ created_at }) => created_at > endSecs);
  const data = relayUrl && events && foldGroupState(standing, relayUrl);
  return { data, isLoading };
}
