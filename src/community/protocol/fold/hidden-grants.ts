import type { Pubkey } from '#src/core/contracts/ids.ts';
import { type EditionLink, linkOf, newestFirst } from '../editions/edition-link.ts';
import { entityIdsOf } from '../editions/entity-ids-of.ts';
import { EDITION } from '../kinds.ts';
import { hasCommunityPermission } from '../roster/member-permissions.ts';
import { PERMISSIONS } from '../roster/permissions.ts';
import { isTenureServed } from '../roster/tenure.ts';
import type { ControlEdition, ControlState } from '../types.ts';

/**
 * The grants of banned members, newest first. The community's state hides them; they count again when the ban is
 * lifted.
 */
export function hiddenGrants(
  { banned, ownerHex, roster, tenure }: ControlState,
  known: readonly ControlEdition[],
  communityId: Uint8Array,
  members: Iterable<Pubkey> = banned,
): ControlEdition[] {
  const entities = new Set(Array.from(members, entityIdsOf(communityId).grant));
  // Anyone can write a grant edition, so only those by authorised members count.
  const counts = ({ author, hash }: EditionLink): boolean =>
    isTenureServed(tenure, author, hash) ||
    (!banned.has(author) && hasCommunityPermission(roster, author, ownerHex, PERMISSIONS.MANAGE_ROLES));
  return known
    .map(linkOf)
    .filter((link) => link.edition.vsk === EDITION.grant && entities.has(link.entity) && counts(link))
    .toSorted(newestFirst)
    .map(({ edition }) => edition);
}
