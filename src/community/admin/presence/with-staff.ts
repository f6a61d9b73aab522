import type { Pubkey } from '#src/core/contracts/ids.ts';
import type { ControlState } from '#src/community/protocol/types.ts';

/** Adds staff to the members: only members are given roles. The owner always is one. */
export function withStaff(
  members: ReadonlySet<Pubkey>,
  control: ControlState | undefined,
  owner: Pubkey | undefined,
  me: Pubkey | undefined,
): ReadonlySet<Pubkey> {
  const staff = (control?.roster.grants ?? []).flatMap(({ member, roleIds }) => (roleIds.length > 0 ? member : []));
  const unbanned = [...staff, me].filter((member) => member && !control?.banned.has(member));
  const all = new Set(members);
  for (const member of [...unbanned, control?.ownerHex ?? owner]) if (member !== undefined) all.add(member);
  return all;
}
