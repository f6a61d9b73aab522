import type { Pubkey } from '#src/core/contracts/ids.ts';
import { ownEntityOf, readLegacyGrant, readLegacyRole } from '../editions/edition-contents.ts';
import type { EditionsByEntity } from '../editions/edition-groups.ts';
import { byVersion, type EditionLink, oldestFirst } from '../editions/edition-link.ts';
import type { EntityIds } from '../editions/entity-ids-of.ts';
import { EDITION } from '../kinds.ts';
import type { ControlEdition, Hex64, Role } from '../types.ts';
import { holdsAll, PERMISSIONS } from './permissions.ts';
import { permissionsOf } from './role-index.ts';

interface LegacyEditions {
  readonly roles: EditionsByEntity;
  readonly grants: EditionsByEntity;
  readonly ids: EntityIds;
  readonly owner: Pubkey;
  /** Members who lose their roles. */
  readonly excluded: ReadonlySet<Pubkey>;
}

/**
 * The roles and grants that can have counted at any time, assuming that all members still had every role they were ever
 * given. Only these are used to fold the roster. There, roles and grants wait for the roles of their authors, so
 * members who have lost a role could otherwise make them all wait for each other and undo others' changes.
 */
export function possibleLegacyEditions(source: LegacyEditions): ReadonlySet<EditionLink> {
  const { excluded, grants, ids, owner, roles } = source;
  const possible = new Set<EditionLink>();
  const versionsOf = new Map<Hex64, Role[]>();
  const rolesOf = new Map<Pubkey, Set<Hex64>>();

  const rightsAbove = (member: Pubkey, position: number): bigint => {
    const versions = [...(rolesOf.get(member) ?? [])].flatMap((roleId) => versionsOf.get(roleId) ?? []);
    return permissionsOf(versions.filter((role) => role.position < position));
  };
  /**
   * The position of ids that may still turn out to be roles: first 0, so that what depends on them waits, then
   * infinite.
   */
  let noRole = 0;
  const positionOf = (roleId: Hex64): number => {
    const positions = (versionsOf.get(roleId) ?? []).map(({ position }) => position);
    return positions.length > 0 ? Math.max(...positions) : roles.has(roleId) ? noRole : Infinity;
  };
  const claimOf = ({ edition }: EditionLink): { readonly position: number; readonly bits: bigint } => {
    const role = roleOf(edition);
    if (role) return { position: role.position, bits: role.permissions };
    return { position: Math.min(...(grantOf(edition)?.roleIds ?? []).map(positionOf)), bits: 0n };
  };
  const take = (link: EditionLink): void => {
    if (possible.has(link)) return;
    possible.add(link);
    const role = roleOf(link.edition);
    const grant = grantOf(link.edition);
    if (role) versionsOf.set(role.roleId, [...(versionsOf.get(role.roleId) ?? []), role]);
    if (!grant || excluded.has(grant.member)) return;
    rolesOf.set(grant.member, new Set([...(rolesOf.get(grant.member) ?? []), ...grant.roleIds]));
  };

  const entities = [...roles, ...grants].map(([entity, links]) =>
    byVersion(links.filter((link) => ownEntityOf(link, ids) === entity).toSorted(oldestFirst)),
  );
  /**
   * Authors must rank above an entity's previous position. If the owner has written one of several rivals, that one is
   * certain to count.
   */
  const walk = (versions: readonly (readonly EditionLink[])[]): void => {
    let bound = Infinity;
    for (const rivals of versions) {
      const own = rivals.filter(({ author }) => author === owner);
      const isSure = own.length > 0;
      const positions: number[] = [];
      for (const link of isSure ? own : rivals) {
        const { bits, position } = claimOf(link);
        const mayWrite = () =>
          holdsAll(rightsAbove(link.author, Math.min(position, bound)), PERMISSIONS.MANAGE_ROLES | bits);
        if (!isSure && !possible.has(link) && !mayWrite()) continue;
        take(link);
        positions.push(position);
      }
      bound = isSure ? Math.max(...positions) : Math.max(bound, ...positions);
    }
  };
  for (noRole of [0, Infinity]) {
    for (let before = -1; possible.size > before;) {
      before = possible.size;
      entities.forEach(walk);
    }
  }
  return possible;
}

// Checks the kind first, because the same content could be parsed as both.
const roleOf = (edition: ControlEdition) => (edition.vsk === EDITION.legacyRole ? readLegacyRole(edition) : undefined);
const grantOf = (edition: ControlEdition) => (edition.vsk === EDITION.grant ? readLegacyGrant(edition) : undefined);
