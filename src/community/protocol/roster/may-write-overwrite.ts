import type { Pubkey } from '#src/core/contracts/ids.ts';
import type { Hex64, PermissionOverwrite, Roster, SealedTenure } from '../types.ts';
import { findRole, permissionsAbovePosition } from './member-permissions.ts';
import { positionOf } from './outranks.ts';
import { LOWEST_POSITION, PERMISSIONS, holdsAll } from './permissions.ts';
import { isTenureServed, tenureBitsFor } from './tenure.ts';

/** Whether an edition by `author` may change the permissions of the overwrite's target. */
export function mayWriteOverwrite(
  roster: Roster,
  owner: Pubkey,
  banned: ReadonlySet<Pubkey>,
  tenure: SealedTenure | undefined,
  overwrite: PermissionOverwrite,
  author: Pubkey,
  editionHash: Hex64,
): boolean {
  const { target } = overwrite;
  if (target.kind === 'role' && !findRole(roster, target.id)) return false;
  if (target.kind === 'member' && (target.id === owner || banned.has(target.id as Pubkey))) return false;
  if (author === owner) return true;
  if (banned.has(author) && !isTenureServed(tenure, author, editionHash)) return false;
  const position = targetPosition(roster, overwrite);
  return mayGive(
    overwrite,
    permissionsAbovePosition(roster, author, position) | tenureBitsFor(tenure, author, editionHash, position),
  );
}

/**
 * Whether `author` may sync a channel with a category, or end that. It affects permissions like a change of all
 * overwrites in `scopes`: those of the channel, of the new category and of the previous one.
 */
export function mayWriteChannelSync(
  roster: Roster,
  owner: Pubkey,
  author: Pubkey,
  scopes: readonly Hex64[],
  tenureBitsAt: (position: number) => bigint,
): boolean {
  if (author === owner) return true;
  const bitsAgainst = (position: number) => permissionsAbovePosition(roster, author, position) | tenureBitsAt(position);
  return (
    holdsAll(bitsAgainst(LOWEST_POSITION), PERMISSIONS.MANAGE_ROLES) &&
    (roster.overwrites ?? [])
      .filter((overwrite) => scopes.includes(overwrite.scope))
      .every((overwrite) => mayGive(overwrite, bitsAgainst(targetPosition(roster, overwrite))))
  );
}

function targetPosition(roster: Roster, { target }: PermissionOverwrite): number {
  if (target.kind === 'role') return findRole(roster, target.id)?.position ?? LOWEST_POSITION;
  return target.kind === 'member' ? positionOf(roster, target.id as Pubkey) : LOWEST_POSITION;
}

const mayGive = ({ allow, deny }: PermissionOverwrite, held: bigint): boolean =>
  holdsAll(held, PERMISSIONS.MANAGE_ROLES | allow | deny);
