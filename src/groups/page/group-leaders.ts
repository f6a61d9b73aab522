// The leaders of a group: those named by the relay for this group, and the admins of the whole relay.
import type { Pubkey } from '#src/core/contracts/ids.ts';
import type { GroupAdmin, RelayMemberRole } from '../types.ts';

/** The roles of each leader, in lower case. */
export type GroupLeaders = ReadonlyMap<Pubkey, ReadonlySet<string>>;

const TIERS = ['owner', 'admin', 'moderator'] as const;

export function listGroupLeaders(
  admins: readonly GroupAdmin[],
  relayMembers: ReadonlyMap<Pubkey, RelayMemberRole>,
): GroupLeaders {
  const leaders = new Map<Pubkey, Set<string>>();
  const add = (pubkey: Pubkey, roles: readonly string[]) =>
    leaders.set(pubkey, new Set([...(leaders.get(pubkey) ?? []), ...roles.map((role) => role.toLowerCase())]));
  for (const { pubkey, roles } of admins) add(pubkey, roles);
  for (const [pubkey, role] of relayMembers) if (role !== 'member') add(pubkey, [role]);
  return leaders;
}

/** The role that lists of members show. Relays can define other roles, which are shown without an icon. */
export const tierOf = (roles: ReadonlySet<string>): string =>
  TIERS.find((tier) => roles.has(tier)) ?? [...roles][0] ?? '';
