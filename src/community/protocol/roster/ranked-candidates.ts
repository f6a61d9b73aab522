// Prepares the editions from which the roster of a community with ranked roles is folded.
import { compareTexts } from '#src/core/compare-texts.ts';
import { isHex64, type Pubkey } from '#src/core/contracts/ids.ts';
import type { RankedEntity } from '../editions/choose-ranked-head.ts';
import {
  ownEntityOf,
  readEveryone,
  readGrant,
  readLegacyRole,
  readRole,
  readTenure,
} from '../editions/edition-contents.ts';
import { isAtFloor } from '../editions/edition-floor.ts';
import { type EditionGroups, type EditionsByEntity, editionsOf } from '../editions/edition-groups.ts';
import { type EditionLink, newestFirst } from '../editions/edition-link.ts';
import type { EntityIds } from '../editions/entity-ids-of.ts';
import { EDITION } from '../kinds.ts';
import type { ControlSnapshotHints, EditionFloor, Grant, Hex64, Role, TenureEntry } from '../types.ts';
import { LOWEST_POSITION } from './permissions.ts';
import { rankPositions } from './rank-key.ts';

/** "history": a role from before the community had ranks. It can be an ancestor but never a head. */
export interface RoleCandidate extends EditionLink {
  readonly kind: 'live' | 'history' | 'deleted' | 'everyone';
  readonly role: Role;
  readonly legacyChannels?: readonly Hex64[];
}

export interface GrantCandidate extends EditionLink {
  readonly grant: Grant;
}

export interface TenureCandidate extends EditionLink {
  readonly member: Pubkey;
  readonly entries: readonly TenureEntry[];
}

/** Entities are sorted by id, because that order breaks ties. */
export interface RankedCandidates {
  readonly roles: readonly RankedEntity<RoleCandidate>[];
  readonly grants: readonly RankedEntity<GrantCandidate>[];
  readonly tenures: readonly RankedEntity<TenureCandidate>[];
  /** The authors of all candidates. */
  readonly authors: ReadonlySet<Pubkey>;
  /** Whether the editions of all floors in the roster are available. */
  readonly isComplete: boolean;
  /** Entities whose floor's edition is missing although newer ones are present. */
  readonly withheld: ReadonlySet<Hex64>;
}

type Floors = ReadonlyMap<Hex64, EditionFloor>;

/** `floors`: only those of kinds that determine permissions. */
export function buildRankedCandidates(
  groups: EditionGroups,
  ids: EntityIds,
  floors: Floors,
  owner: Pubkey,
  hints: ControlSnapshotHints,
): RankedCandidates {
  const roles = editionsOf(groups, EDITION.role);
  const tenures = editionsOf(groups, EDITION.tenure);
  const placeOf = rankPlaces(roles, tenures);
  const { held, isComplete, withheld } = checkFloors(groups, ids, floors, owner, hints);

  const entitiesOf = <Candidate extends EditionLink>(
    editions: EditionsByEntity,
    read: (links: readonly EditionLink[]) => readonly Candidate[],
  ): RankedEntity<Candidate>[] => {
    const entities: RankedEntity<Candidate>[] = [];
    for (const [entity, links] of editions) {
      const candidates = read(links);
      if (candidates.length === 0) continue;
      entities.push({ entity, candidates, floor: floors.get(entity), holdsFloor: held.has(entity) });
    }
    return entities;
  };
  const entities = {
    roles: entitiesOf(withLegacyRoles(roles, editionsOf(groups, EDITION.legacyRole)), (links) =>
      links.flatMap((link) => readRoleCandidate(link, ids, placeOf) ?? []),
    ),
    grants: entitiesOf(editionsOf(groups, EDITION.grant), (links) => grantCandidatesOf(links, ids)),
    tenures: entitiesOf(tenures, (links) => links.flatMap((link) => readTenureCandidate(link, ids, placeOf) ?? [])),
  };
  return { ...entities, authors: authorsOf(entities), isComplete, withheld };
}

function authorsOf({ grants, roles, tenures }: Pick<RankedCandidates, 'roles' | 'grants' | 'tenures'>) {
  const authors = new Set<Pubkey>();
  for (const { candidates, floor } of [...roles, ...grants, ...tenures]) {
    for (const { author } of candidates) authors.add(author);
    if (floor?.author) authors.add(floor.author);
  }
  return authors;
}

/** A role from before the community had ranks can have editions of both kinds. */
function withLegacyRoles(roles: EditionsByEntity, legacyRoles: EditionsByEntity): EditionsByEntity {
  const entities = [...new Set([...roles.keys(), ...legacyRoles.keys()])].sort(compareTexts);
  return new Map(
    entities.map((entity) => {
      const links = [...(roles.get(entity) ?? []), ...(legacyRoles.get(entity) ?? [])];
      return [entity, links.sort(newestFirst)];
    }),
  );
}

/** Maps a rank to its position among all ranks in any edition. Only the order matters, so invalid ones do no harm. */
function rankPlaces(roles: EditionsByEntity, tenures: EditionsByEntity): (rank: string) => number {
  const ranks = new Set<string>();
  for (const { edition } of [...roles.values()].flat()) {
    const content = readRole(edition);
    if (content?.kind === 'live' && content.role.rank) ranks.add(content.role.rank);
  }
  for (const { edition } of [...tenures.values()].flat()) {
    for (const { rank } of readTenure(edition)?.sealed ?? []) ranks.add(rank);
  }
  const places = rankPositions(ranks);
  return (rank) => places.get(rank) ?? LOWEST_POSITION;
}

const blankRole = (roleId: Hex64, name = '', permissions = 0n): Role => ({
  roleId,
  name,
  position: LOWEST_POSITION,
  permissions,
  scope: { kind: 'server' },
  color: 0,
});

function readRoleCandidate(
  link: EditionLink,
  ids: EntityIds,
  placeOf: (rank: string) => number,
): RoleCandidate | undefined {
  const { edition, entity } = link;
  if (entity === ids.everyone) {
    const everyone = edition.vsk === EDITION.role ? readEveryone(edition) : undefined;
    if (!everyone) return undefined;
    const role = blankRole(entity, '@everyone', everyone.permissions);
    return { ...link, kind: 'everyone', role, legacyChannels: everyone.legacy };
  }
  if (ownEntityOf(link, ids) !== entity) return undefined;
  if (edition.vsk === EDITION.legacyRole) {
    const role = readLegacyRole(edition);
    return role && { ...link, kind: 'history', role };
  }
  const content = readRole(edition);
  if (content?.kind !== 'live') return content && { ...link, kind: 'deleted', role: blankRole(entity) };
  return { ...link, kind: 'live', role: { ...content.role, position: placeOf(content.role.rank ?? '') } };
}

/** Keyed by the lists in the community's grouped editions, so that each is only parsed once. */
const grantCandidates = new WeakMap<readonly EditionLink[], readonly GrantCandidate[]>();

function grantCandidatesOf(links: readonly EditionLink[], ids: EntityIds): readonly GrantCandidate[] {
  let candidates = grantCandidates.get(links);
  if (!candidates) {
    candidates = links.flatMap((link) => {
      const grant = readGrant(link.edition);
      return grant && ownEntityOf(link, ids) === link.entity ? { ...link, grant } : [];
    });
    grantCandidates.set(links, candidates);
  }
  return candidates;
}

function readTenureCandidate(
  link: EditionLink,
  ids: EntityIds,
  placeOf: (rank: string) => number,
): TenureCandidate | undefined {
  const tenure = readTenure(link.edition);
  if (!tenure || ownEntityOf(link, ids) !== link.entity) return undefined;
  const entries = tenure.sealed.map(({ heads, permissions, rank }) => ({
    position: placeOf(rank),
    bits: permissions,
    heads: new Set(heads),
  }));
  return { ...link, member: tenure.member, entries };
}

/** Finds the entities whose floor's edition is present, and what follows for the others. */
function checkFloors(
  groups: EditionGroups,
  ids: EntityIds,
  floors: Floors,
  owner: Pubkey,
  { grantees = [], roleIds = [], roleManagers = [] }: ControlSnapshotHints,
) {
  const held = new Set<Hex64>();
  const withheld = new Set<Hex64>();
  const missing: Hex64[] = [];
  const kinds = [EDITION.legacyRole, EDITION.role, EDITION.grant, EDITION.tenure];
  const isGrouped = (entity: Hex64) => kinds.some((kind) => editionsOf(groups, kind).has(entity));
  for (const [entity, floor] of floors) {
    const links = kinds.flatMap((kind) => editionsOf(groups, kind).get(entity) ?? []);
    if (links.some((link) => isAtFloor(link, floor, true))) held.add(entity);
    else missing.push(entity);
    if (!held.has(entity) && links.some(({ version }) => version > floor.version)) withheld.add(entity);
  }
  const hinted = (): ReadonlySet<Hex64> => {
    const authors = new Set([...floors.values()].flatMap(({ author }) => author ?? []));
    return new Set([
      ...roleIds.map((roleId) => roleId.toLowerCase()),
      ...grantees.filter(isHex64).map(ids.grant),
      ...[...authors].flatMap((member) => [owner, ...roleManagers].map((sealer) => ids.tenure(member, sealer))),
    ]);
  };
  const hintedEntities = missing.length > 0 ? hinted() : held;
  const isComplete = !missing.some((entity) => isGrouped(entity) || hintedEntities.has(entity));
  return { held, isComplete, withheld };
}
