import type { Pubkey, RelayUrl } from '#src/core/contracts/ids.ts';
import { RELAY_MEMBERS_KIND } from '../model/group-kinds.ts';
import { newestOf } from '../model/newest-by.ts';
import { parseRelayMembers } from '../model/relay-members.ts';
import type { RelayMemberRole } from '../types.ts';
import { useRelayEvents } from './use-relay-events.ts';
import { useRelayKey } from './use-relay-key.ts';

const NOBODY: ReadonlyMap<Pubkey, RelayMemberRole> = new Map();

/** The owner, admins and members of a whole relay. Empty until the relay's key is known. */
export function useRelayMembers(relayUrl: RelayUrl | undefined): ReadonlyMap<Pubkey, RelayMemberRole> {
  const relayKey = useRelayKey(relayUrl);
  const { data: lists = [] } = useRelayEvents({
    queryKey: ['nip43', 'relay-members', relayUrl, relayKey],
    relay: relayUrl,
    filter: relayKey && { kinds: [RELAY_MEMBERS_KIND], authors: [relayKey] },
    freshMs: 15_000,
    refetchMs: 30_000,
  });
  const newest = newestOf(lists);
  return newest ? parseRelayMembers(newest) : NOBODY;
}
