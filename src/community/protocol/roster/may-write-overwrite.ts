import type { Pubkey } from '#src/core/contracts/ids.ts';
import type { Hex64, PermissionOverwrite, Roster, SealedTenure } from '../types.ts';
import { findRole, permissionsAbovePosition } from './member-permissions.ts';
import { positionOf } from './outranks.ts';
import { LOWEST_POSITION, PERMISSIONS, holdsAll } from './permissions.ts';
import { isTenureServed, tenureBitsFor } from './tenure.ts';

/** Whether an edition by `author` may change what the overwrite's target is allowed. */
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
 * Whether `author` may make a channel follow a category, or stop that. It changes who may do what as all overwrites of
 * the `scopes` do: the channel, the new category and the one followed so far.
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
