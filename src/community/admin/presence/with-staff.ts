import type { Pubkey } from '#src/core/contracts/ids.ts';
import type { ControlState } from '#src/community/protocol/types.ts';

/** Roles are given to members only, so whoever holds one belongs to them; the owner does in any case. */
export function withStaff(
  members: ReadonlySet<Pubkey>,
  control: ControlState | undefined,
  owner: Pubkey | undefined,
  me: Pubkey | undefined,
): ReadonlySet<Pubkey> {
  const staff = (control?.roster.grants ?? []).flatMap(({ member, roleIds }) => (roleIds.length > 0 ? member : []));
  const unbanned = [...staff, me].filter((member) => member && !control?.banned.has(member));
  return new Set([...members, ...unbanned, control?.ownerHex ?? owner].filter((member) => member !== undefined));
}
