// Whether an edition of the roster counts depends on the roster, and the roster on which editions count. So it is folded
// again and again, each time by what the time before left, until nothing changes. At first only the owner counts.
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

/** Everything that the members have written, and what this device remembers of earlier folds. */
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

/** `excluded` members count only where somebody's tenure vouches for them. */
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

/** A roster has ranks as soon as someone entitled has said what everyone may do. */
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

/** The channels that the owner exempted when the community got its ranks. */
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

/** Asked for several times in a fold. */
const fullRosterOf = perObject((source: RosterSource) => settleRoster(source, NOBODY));

function settleRoster(source: RosterSource, excluded: ReadonlySet<Pubkey>): RankedRoster {
  const { ids, owner } = source;
  const table = candidatesOf(source);
  // Most members have roles and never hand out any. Their grants can wait until it is settled who may do that.
  const isOfAuthor = ({ candidates: [first] }: RankedCandidates['grants'][number]) =>
    first !== undefined && table.authors.has(first.grant.member);
  const core = { ...table, grants: table.grants.filter(isOfAuthor) };
  const fold = (candidates: RankedCandidates, previous: RankedRoster) =>
    new RankedPass(candidates, ids, owner, excluded, previous).run();
  // Editions can refute each other for ever. All members' devices stop after as many passes, and so they still agree.
  const passes = 2 * (table.roles.length + table.grants.length + table.tenures.length) + 8;
  const start = { ...NOTHING, isComplete: table.isComplete };
  return fold(
    table,
    repeat((previous) => fold(core, previous), start, passes - 1),
  );
}

/** What so many passes make of a roster. Most settle after a few, and where one comes round again the rest is known. */
function repeat(fold: (previous: RankedRoster) => RankedRoster, start: RankedRoster, passes: number): RankedRoster {
  let roster = start;
  let earlier = { roster, pass: 0 };
  for (let pass = 1; pass <= passes; pass++) {
    const next = fold(roster);
    if (isSameRoster(roster, next)) return next;
    roster = next;
    if (isSameRoster(earlier.roster, next)) return repeat(fold, next, (passes - pass) % (pass - earlier.pass));
    // Looking back twice as far each time finds a round of any length.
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

/** Roles and tenure follow from the heads; grants depend on the roles of the pass before as well. */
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
