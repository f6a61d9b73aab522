// Whether an edition of the roster counts depends on the roster, which in turn depends on the editions that count. So
// the fold is repeated, each time based on the previous result, until nothing changes. At first, only the owner counts.
import type { Pubkey } from '#src/core/contracts/ids.ts';
import { readEveryone } from '../editions/edition-contents.ts';
import { rankedFloors } from '../editions/edition-floor.ts';
import { type EditionGroups, editionsOf, groupEditions } from '../editions/edition-groups.ts';
import type { EditionLink } from '../editions/edition-link.ts';
import { type EntityIds, entityIdsOf } from '../editions/entity-ids-of.ts';
import { perObject } from '../editions/per-object.ts';
import { EDITION } from '../kinds.ts';
import type { ControlEdition, ControlSnapshotHints, EditionFloor, Hex64, Roster } from '../types.ts';
import { buildRankedCandidates, type RankedCandidates } from './ranked-candidates.ts';
import { RankedPass, type RankedRoster } from './ranked-pass.ts';
import { emptyRoster, MAX_ROLES } from './role-index.ts';

/** All editions by the members, and what this device remembers of earlier folds. */
export interface RosterSource {
  readonly groups: EditionGroups;
  readonly ids: EntityIds;
  readonly owner: Pubkey;
  readonly floors: ReadonlyMap<Hex64, EditionFloor>;
  readonly hints: ControlSnapshotHints;
}

export const rosterSource = (
  editions: Iterable<ControlEdition>,
  communityId: Uint8Array,
  owner: Pubkey,
  floors: ReadonlyMap<Hex64, EditionFloor> = new Map(),
  hints: ControlSnapshotHints = {},
): RosterSource => {
  const ids = entityIdsOf(communityId);
  return { groups: groupEditions(editions, ids), ids, owner, floors, hints };
};

const NOBODY: ReadonlySet<Pubkey> = new Set();

/** Editions by `excluded` members only count if a tenure vouches for them. */
export function foldRankedRoster(source: RosterSource, excluded = NOBODY): RankedRoster {
  const settled = excluded.size > 0 ? settleRoster(source, excluded) : fullRosterOf(source);
  const { hints } = source;
  const everyone = settled.roster.everyone ?? hints.everyone;
  const legacyChannels = firstLegacyChannels(source) ?? hints.legacyChannels ?? settled.roster.legacyChannels;
  return {
    ...settled,
    roster: {
      ...withFewerRoles(settled.roster),
      ...(everyone !== undefined && { everyone }),
      ...(legacyChannels && { legacyChannels }),
    },
  };
}

/** A roster has ranks once an authorised member has defined the permissions of @everyone. */
export function isRankedRoster(source: RosterSource): boolean {
  const { everyone } = source.ids;
  if (source.hints.everyone !== undefined || rankedFloors(source.floors).has(everyone)) return true;
  if (!editionsOf(source.groups, EDITION.role).has(everyone)) return false;
  return fullRosterOf(source).heads.has(everyone);
}

function withFewerRoles({ grants, roles }: Roster): Pick<Roster, 'grants' | 'roles'> {
  if (roles.length <= MAX_ROLES) return { grants, roles };
  const kept = roles.toSorted((a, b) => (a.roleId < b.roleId ? -1 : 1)).slice(0, MAX_ROLES);
  const ids = new Set(kept.map(({ roleId }) => roleId));
  const keptGrants = grants.map((grant) => ({ ...grant, roleIds: grant.roleIds.filter((id) => ids.has(id)) }));
  return { roles: kept, grants: keptGrants.filter(({ roleIds }) => roleIds.length > 0) };
}

/** The channels that the owner exempted when the community switched to ranked roles. */
function firstLegacyChannels({ groups, ids, owner }: RosterSource): readonly Hex64[] | undefined {
  const first = editionsOf(groups, EDITION.role)
    .get(ids.everyone)
    ?.filter(({ author, edition, prev }) => author === owner && prev === undefined && readEveryone(edition))
    .reduce<EditionLink | undefined>((best, link) => (best && best.version <= link.version ? best : link), undefined);
  return first && readEveryone(first.edition)?.legacy;
}

const candidatesOf = perObject(({ floors, groups, hints, ids, owner }: RosterSource) =>
  buildRankedCandidates(groups, ids, rankedFloors(floors), owner, hints),
);

/** Memoised, because one fold needs it several times. */
const fullRosterOf = perObject((source: RosterSource) => settleRoster(source, NOBODY));

function settleRoster(source: RosterSource, excluded: ReadonlySet<Pubkey>): RankedRoster {
  const { ids, owner } = source;
  const table = candidatesOf(source);
  // Most members have roles but never grant any. Their grants are only folded once it is settled who may grant roles.
  const isOfAuthor = ({ candidates: [first] }: RankedCandidates['grants'][number]) =>
    first !== undefined && table.authors.has(first.grant.member);
  const core = { ...table, grants: table.grants.filter(isOfAuthor) };
  const fold = (candidates: RankedCandidates, previous: RankedRoster) =>
    new RankedPass(candidates, ids, owner, excluded, previous).run();
  // Editions can refute each other forever. All devices stop after the same number of passes, so they still agree.
  const passes = 2 * (table.roles.length + table.grants.length + table.tenures.length) + 8;
  const start = { ...NOTHING, isComplete: table.isComplete };
  return fold(
    table,
    repeat((previous) => fold(core, previous), start, passes - 1),
  );
}

/**
 * The result of this many passes over a roster. Most rosters settle after a few; when one recurs, the remaining passes
 * of the cycle are skipped.
 */
function repeat(fold: (previous: RankedRoster) => RankedRoster, start: RankedRoster, passes: number): RankedRoster {
  let roster = start;
  let earlier = { roster, pass: 0 };
  for (let pass = 1; pass <= passes; pass++) {
    const next = fold(roster);
    if (isSameRoster(roster, next)) return next;
    roster = next;
    if (isSameRoster(earlier.roster, next)) return repeat(fold, next, (passes - pass) % (pass - earlier.pass));
    // Doubling the distance to the earlier roster finds cycles of any length.
    if (pass >= 2 * earlier.pass) earlier = { roster, pass };
  }
  return roster;
}

const NOTHING: RankedRoster = {
  roster: emptyRoster,
  heads: new Map(),
  tenure: new Map(),
  gapped: new Set(),
  isComplete: true,
};

/** Roles and tenure follow from the heads. Grants also depend on the roles of the previous pass. */
function isSameRoster(a: RankedRoster, b: RankedRoster): boolean {
  const grants = a.roster.grants;
  return (
    a.heads.size === b.heads.size &&
    [...a.heads].every(([entity, { link, rebased }]) => {
      const head = b.heads.get(entity);
      return head?.link === link && head.rebased === rebased;
    }) &&
    grants.length === b.roster.grants.length &&
    grants.every((grant, index) => grant.roleIds.join() === b.roster.grants[index]?.roleIds.join())
  );
}
