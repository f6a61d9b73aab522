// Computes the roster of a community without ranked roles. A role only counts if a member above it wrote it, and that
// member's rights depend on a grant written by an authorised member. So roles and grants are resolved one after
// another.
import { compareTexts } from '#src/core/compare-texts.ts';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import { isKnownVersion } from '../authority.ts';
import { readLegacyGrant, readLegacyRole } from '../editions/edition-contents.ts';
import { type FoldedHeads, storeHead } from '../editions/edition-floor.ts';
import { byVersion, type EditionLink, oldestFirst } from '../editions/edition-link.ts';
import type { EntityIds } from '../editions/entity-ids-of.ts';
import type { Grant, Hex64, Role, Roster } from '../types.ts';
import { holdsAll, LOWEST_POSITION, PERMISSIONS } from './permissions.ts';
import { MAX_ROLES, permissionsOf } from './role-index.ts';

/** By entity, sorted by id. Each has its readable editions, best first. */
export type LegacyCandidates = ReadonlyMap<Hex64, readonly EditionLink[]>;

export interface LegacySource {
  readonly roles: LegacyCandidates;
  readonly grants: LegacyCandidates;
  readonly ids: EntityIds;
  readonly owner: Pubkey;
  /** Members who lose their roles. */
  readonly excluded: ReadonlySet<Pubkey>;
}

/** Stores the head of every resolved role and grant in `folded`. */
export function foldLegacyRoster(source: LegacySource, folded: FoldedHeads): Roster {
  const { excluded, ids, owner } = source;
  const roster = new GrowingRoster();
  const open = { roles: new Map(source.roles), grants: new Map(source.grants) };
  // Roles and grants wait for the grants of their authors, and grants also for their roles. When nothing else can be
  // resolved, these conditions are dropped.
  const waitsFor = { roles: true, grants: true };

  const isCited = ({ author, cited, edition }: EditionLink): boolean => {
    if (author === owner || !edition.authority) return true;
    const grant = ids.grant(author);
    return cited === grant && isKnownVersion(edition.authority, folded.heads.get(grant));
  };
  const waitsForAuthor = (links: readonly EditionLink[], entity?: Hex64): boolean =>
    waitsFor.grants &&
    links.some(({ author }) => {
      const grant = ids.grant(author);
      return author !== owner && grant !== entity && open.grants.has(grant);
    });
  const rankOf = (author: Pubkey) => (author === owner ? 0 : roster.bestPosition(author));

  function settleRole(entity: Hex64, links: readonly EditionLink[]): boolean {
    if (waitsForAuthor(links)) return false;
    const head = pickHead(links, rankOf, (link, bound) => {
      const role = readLegacyRole(link.edition);
      if (!role || !isCited(link)) return undefined;
      const held = roster.permissionsAbove(link.author, Math.min(role.position, bound));
      const mayWrite = link.author === owner || holdsAll(held, PERMISSIONS.MANAGE_ROLES | role.permissions);
      return mayWrite ? role.position : undefined;
    });
    const role = head && readLegacyRole(head.edition);
    if (!role) return false;
    storeHead(folded, head);
    roster.roles.set(entity, role);
    return true;
  }

  function settleGrant(entity: Hex64, links: readonly EditionLink[]): boolean {
    const roleIdsOf = ({ edition }: EditionLink) => readLegacyGrant(edition)?.roleIds ?? [];
    const waitsForRole = waitsFor.roles && links.some((link) => roleIdsOf(link).some((id) => open.roles.has(id)));
    if (waitsForRole || waitsForAuthor(links, entity)) return false;
    const head = pickHead(links, rankOf, (link, bound) => {
      const grant = readLegacyGrant(link.edition);
      if (!grant || !isCited(link)) return undefined;
      const position = roster.highestOf(grant.roleIds);
      if (link.author === owner) return position;
      // Without a citation, a grant must contain a role that has existed.
      const isFounded = !!link.edition.authority || grant.roleIds.some((id) => source.roles.has(id));
      const held = roster.permissionsAbove(link.author, Math.min(position, bound));
      const mayWrite = grant.member !== owner && isFounded && holdsAll(held, PERMISSIONS.MANAGE_ROLES);
      return mayWrite ? position : undefined;
    });
    const grant = head && readLegacyGrant(head.edition);
    if (!grant) return false;
    storeHead(folded, head);
    if (!excluded.has(grant.member)) roster.addGrant(grant);
    return true;
  }

  const settleAll = (links: Map<Hex64, readonly EditionLink[]>, settle: typeof settleRole): boolean => {
    const before = links.size;
    for (const [entity, candidates] of links) if (settle(entity, candidates)) links.delete(entity);
    return links.size < before;
  };
  for (;;) {
    const hasMoved = [settleAll(open.roles, settleRole), settleAll(open.grants, settleGrant)].includes(true);
    if (hasMoved) continue;
    if (waitsFor.roles) waitsFor.roles = false;
    else if (waitsFor.grants) waitsFor.grants = false;
    else break;
  }
  return roster.toRoster();
}

/**
 * Accepts at most one edition of each version, starting with the oldest version, and returns the best of them. `accept`
 * returns the position that the edition states: authors of later versions must rank above it.
 */
function pickHead(
  links: readonly EditionLink[],
  rankOf: (author: Pubkey) => number,
  accept: (link: EditionLink, bound: number) => number | undefined,
): EditionLink | undefined {
  const [only] = links;
  if (links.length === 1 && only) return accept(only, Number.POSITIVE_INFINITY) === undefined ? undefined : only;
  const accepted = new Set<EditionLink>();
  let bound = Number.POSITIVE_INFINITY;
  for (const group of byVersion(links.toSorted(oldestFirst))) {
    const byRank = group.toSorted((a, b) => rankOf(a.author) - rankOf(b.author) || compareTexts(a.id, b.id));
    for (const link of byRank) {
      const position = accept(link, bound);
      if (position === undefined) continue;
      accepted.add(link);
      bound = position;
      break;
    }
  }
  return links.find((link) => accepted.has(link));
}

/** The roles and grants resolved so far. */
class GrowingRoster {
  readonly roles = new Map<Hex64, Role>();
  private readonly grants = new Map<Pubkey, Grant>();

  addGrant(grant: Grant): void {
    this.grants.set(grant.member, grant);
  }

  /** The best position among these roles; infinite if there is none. */
  highestOf(roleIds: readonly Hex64[]): number {
    return Math.min(...roleIds.map((id) => this.roles.get(id)?.position ?? Number.POSITIVE_INFINITY));
  }

  bestPosition(member: Pubkey): number {
    return Math.min(LOWEST_POSITION, this.highestOf(this.grants.get(member)?.roleIds ?? []));
  }

  permissionsAbove(member: Pubkey, position: number): bigint {
    const roles = (this.grants.get(member)?.roleIds ?? []).flatMap((id) => this.roles.get(id) ?? []);
    return permissionsOf(roles.filter((role) => role.position < position));
  }

  toRoster(): Roster {
    const roles = [...this.roles.values()];
    if (roles.length > MAX_ROLES) roles.sort((a, b) => compareTexts(a.roleId, b.roleId));
    return { roles: roles.slice(0, MAX_ROLES), grants: [...this.grants.values()] };
  }
}
