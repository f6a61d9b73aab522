// Chooses the head of a role, a grant or a tenure. Ranks determine who may write one, and between rivals the higher
// rank wins.
import { bytesToHex } from '@noble/hashes/utils.js';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import { LOWEST_POSITION } from '../roster/permissions.ts';
import type { RoleIndex } from '../roster/role-index.ts';
import type { EditionFloor, EditionVersion, Hex64 } from '../types.ts';
import { isAtFloor } from './edition-floor.ts';
import { byVersion, type EditionLink, groupByHash } from './edition-link.ts';

const CHAIN_WALK_LIMIT = 64;
const REFUSAL_WALK_LIMIT = 4_096;

/** All editions of one entity, newest first. */
export interface RankedEntity<Candidate extends EditionLink> {
  readonly entity: Hex64;
  readonly candidates: readonly Candidate[];
  readonly floor?: EditionFloor;
  /** Whether the floor's own edition is among the candidates. */
  readonly holdsFloor: boolean;
}

/** An accepted edition may state a rank. Its successors are then judged at that rank. */
export type Admission = 'refused' | { readonly rank?: number };

export interface RankedRules<Candidate extends EditionLink> {
  readonly owner: Pubkey;
  /** The roles as computed by the previous pass. */
  readonly roles: RoleIndex;
  /** Whether the editions of all floors are available. */
  readonly isRosterComplete: boolean;
  /** Whether the author of this entity's floor has lost the right to write it. */
  readonly mustRebase: boolean;
  readonly rankOf: (candidate: Candidate) => number | undefined;
  readonly admit: (candidate: Candidate, rank: number) => Admission;
}

export type EditionHeadChoice<Candidate extends EditionLink> =
  | { readonly kind: 'nothing' | 'refused' }
  | { readonly kind: 'head'; readonly head: Candidate; readonly rebased: boolean }
  /** No edition follows from the floor, and the floor itself stays the head. */
  | { readonly kind: 'carried'; readonly head: Candidate };

export interface RankedHead<Candidate extends EditionLink> {
  readonly choice: EditionHeadChoice<Candidate>;
  /**
   * Whether an accepted edition is newer than the chosen one but doesn't descend from the floor, so that editions in
   * between must be missing.
   */
  readonly beyond: boolean;
  readonly accepted: ReadonlySet<Candidate>;
}

const NO_HEAD = { choice: { kind: 'nothing' }, beyond: false, accepted: new Set<never>() } as const;

interface Verdict {
  /** The rank at which the edition is judged, and its author's rank. */
  readonly effectiveRank: number;
  readonly authorRank: number;
  readonly admission: Admission;
  /** Whether it descends from a first version or from the floor. */
  readonly isProven: boolean;
  /** Whether it is accepted and others may build on it. */
  readonly isProvenAccepted: boolean;
}

export function chooseRankedHead<Candidate extends EditionLink>(
  entity: RankedEntity<Candidate>,
  rules: RankedRules<Candidate>,
): RankedHead<Candidate> {
  const { candidates, floor } = entity;
  const [only] = candidates;
  if (only && candidates.length === 1 && !floor) {
    // Fast path: most entities have only one edition.
    if (rules.admit(only, rules.rankOf(only) ?? LOWEST_POSITION) === 'refused') return NO_HEAD;
    return { choice: { kind: 'head', head: only, rebased: false }, beyond: false, accepted: new Set(candidates) };
  }
  const verdicts = judgeCandidates(entity, rules);
  const accepted = new Set(candidates.filter((candidate) => verdicts.get(candidate)?.admission !== 'refused'));
  const result = (choice: EditionHeadChoice<Candidate>, beyond = false) => ({ choice, beyond, accepted });
  const best = (among: Iterable<Candidate>): Candidate | undefined => {
    let leader: Candidate | undefined;
    for (const candidate of among) {
      const isNewer = !leader || candidate.version > leader.version;
      if (isNewer || (candidate.version === leader?.version && outranks(verdicts, candidate, leader))) {
        leader = candidate;
      }
    }
    return leader;
  };

  if (!floor || rules.mustRebase) {
    const head = best(accepted);
    if (head) return result({ kind: 'head', head, rebased: floor !== undefined && !isAtFloor(head, floor, true) });
    return floor ? result({ kind: 'refused' }, !reachesStart(entity, floor)) : result({ kind: 'nothing' });
  }

  const descendants = descendantsOfFloor(entity, floor, rules);
  const isBeyond = (version: EditionVersion): boolean =>
    [...accepted].some((candidate) => candidate.version > version && !descendants.has(candidate));
  const isSure = (candidate: Candidate): boolean =>
    candidate.version === floor.version ||
    candidate.author === rules.owner ||
    verdicts.get(candidate)?.isProven === true;
  const head = best([...accepted].filter((candidate) => descendants.has(candidate) && isSure(candidate)));
  if (head) return result({ kind: 'head', head, rebased: false }, isBeyond(head.version));

  const carried = candidates.find((candidate) => isAtFloor(candidate, floor, true));
  if (!entity.holdsFloor || !carried) return result({ kind: 'nothing' });
  const beyond = isBeyond(floor.version);
  if (rules.isRosterComplete && floor.rumorId !== undefined) {
    if (carried.prev === undefined) return result({ kind: 'refused' }, beyond);
    const rankOf = (candidate: Candidate) => verdicts.get(candidate)?.effectiveRank ?? LOWEST_POSITION;
    const parent = best(
      candidates.filter(
        (candidate) =>
          isParent(candidate, carried) &&
          verdicts.get(candidate)?.isProvenAccepted &&
          rules.admit(candidate, Math.min(rankOf(candidate), rankOf(carried))) !== 'refused',
      ),
    );
    if (parent) return result({ kind: 'head', head: parent, rebased: true }, beyond);
  }
  return result({ kind: 'carried', head: carried }, beyond);
}

type Verdicts = ReadonlyMap<EditionLink, Verdict>;

const isParent = (candidate: EditionLink, child: EditionLink): boolean =>
  candidate.version === child.version - 1n && candidate.hash === child.prev;

/** Between rivals, the author's rank decides, then the smaller id. */
function outranks(verdicts: Verdicts, candidate: EditionLink, rival: EditionLink): boolean {
  const rankOf = (link: EditionLink) => verdicts.get(link)?.authorRank ?? LOWEST_POSITION;
  return isBefore(rankOf(candidate), candidate.id, rankOf(rival), rival.id);
}

const isBefore = (rank: number, id: Hex64, otherRank: number, otherId: Hex64): boolean =>
  rank === otherRank ? id < otherId : rank < otherRank;

const lowestOf = (a: number | undefined, b: number | undefined): number | undefined =>
  a === undefined || b === undefined ? (a ?? b) : Math.min(a, b);

/** Judges versions in ascending order, because each is judged at the rank of the one before it. */
function judgeCandidates<Candidate extends EditionLink>(
  entity: RankedEntity<Candidate>,
  rules: RankedRules<Candidate>,
): Map<EditionLink, Verdict> {
  const { admit, owner, rankOf, roles } = rules;
  const verdicts = new Map<EditionLink, Verdict>();
  const standingOf = chainStandings(entity, rules, verdicts);
  let currentRank: number | undefined;
  for (const group of byVersion(entity.candidates).toReversed()) {
    const judged = group.map((candidate) => {
      const { prev, version } = candidate;
      const standing = prev === undefined ? { isProven: version === 1n } : standingOf(prev, version);
      const rank = lowestOf(rankOf(candidate), lowestOf(currentRank, standing.rank)) ?? LOWEST_POSITION;
      const isEligible =
        !isBeatenByFloor(entity, candidate, rules) && (group.length === 1 || admit(candidate, rank) !== 'refused');
      return { candidate, rank, isEligible, isProven: standing.isProven };
    });
    const groupRank = Math.min(LOWEST_POSITION, ...judged.flatMap((entry) => (entry.isEligible ? entry.rank : [])));
    let winner: Candidate | undefined;
    for (const { candidate, rank, isEligible, isProven } of judged) {
      const admission = isEligible ? admit(candidate, groupRank) : 'refused';
      const isFirm = isProven || candidate.author === owner || entity.floor?.version === candidate.version;
      verdicts.set(candidate, {
        effectiveRank: rank,
        authorRank: authorRank(roles, owner, candidate.author, groupRank),
        admission,
        isProven,
        isProvenAccepted: admission !== 'refused' && isFirm,
      });
      if (admission !== 'refused' && (!winner || outranks(verdicts, candidate, winner))) winner = candidate;
    }
    const admission = winner && verdicts.get(winner)?.admission;
    if (admission && admission !== 'refused') currentRank = admission.rank;
  }
  return verdicts;
}

/** The author's best rank above the limit. The owner's is 0. */
const authorRank = (roles: RoleIndex, owner: Pubkey, author: Pubkey, limit: number): number =>
  author === owner ? 0 : (roles.highestPositionAbove(author, limit) ?? LOWEST_POSITION);

interface Standing {
  readonly rank?: number;
  readonly isProven: boolean;
}

/**
 * Looks up what an edition inherits from its predecessors: the rank at which it is judged, and whether it is proven.
 */
function chainStandings<Candidate extends EditionLink>(
  { candidates, floor }: RankedEntity<Candidate>,
  { rankOf }: RankedRules<Candidate>,
  verdicts: Verdicts,
): (prev: Hex64, version: EditionVersion) => Standing {
  const byHash = groupByHash(candidates);
  const known = new Map<string, Standing>();

  function walk(prev: Hex64, version: EditionVersion): Standing {
    let hash = prev;
    let rank: number | undefined;
    let isFloorPassed = false;
    for (let step = 1; step <= CHAIN_WALK_LIMIT; step++) {
      const parents: readonly Candidate[] = byHash.get(hash) ?? [];
      const [first] = parents;
      if (!first || first.version !== version - BigInt(step)) return { isProven: false };
      for (const parent of parents) {
        const verdict = verdicts.get(parent);
        if (!verdict || verdict.admission === 'refused') continue;
        const isProven = parents.some((candidate) => verdicts.get(candidate)?.isProvenAccepted);
        return { rank: lowestOf(rank, verdict.admission.rank), isProven };
      }
      isFloorPassed ||= floor !== undefined && parents.some((parent) => isAtFloor(parent, floor, true));
      rank = lowestOf(rank, rankOf(first));
      if (first.prev === undefined) return isFloorPassed ? { rank, isProven: true } : { isProven: false };
      hash = first.prev;
    }
    return { isProven: false };
  }

  return (prev, version) => {
    const name = `${version} ${prev}`;
    let standing = known.get(name);
    if (!standing) known.set(name, (standing = walk(prev, version)));
    return standing;
  };
}

/** While the floor's own edition is missing, a rival has to beat what is remembered of the floor. */
function isBeatenByFloor<Candidate extends EditionLink>(
  { floor, holdsFloor }: RankedEntity<Candidate>,
  candidate: Candidate,
  { owner, roles }: Pick<RankedRules<Candidate>, 'owner' | 'roles'>,
): boolean {
  if (!floor || holdsFloor || candidate.version !== floor.version || isAtFloor(candidate, floor)) return false;
  if (candidate.author !== owner) return true;
  if (floor.rumorId === undefined) return false;
  const floorRank = floor.author ? authorRank(roles, owner, floor.author, Number.MAX_SAFE_INTEGER) : 0;
  return !isBefore(0, candidate.id, floorRank, floor.rumorId);
}

function descendantsOfFloor<Candidate extends EditionLink>(
  entity: RankedEntity<Candidate>,
  floor: EditionFloor,
  rules: RankedRules<Candidate>,
): ReadonlySet<Candidate> {
  const floorHash = bytesToHex(floor.hash);
  const descendants = new Set<Candidate>();
  /** The hashes that the next version may name as its predecessor. */
  let parents = new Set<Hex64>();
  let parentVersion = floor.version;
  for (const group of byVersion(entity.candidates).toReversed()) {
    const version = group[0]?.version ?? 0n;
    if (version < floor.version) continue;
    const isNext = version === parentVersion + 1n;
    const hashes = new Set<Hex64>();
    for (const candidate of group) {
      const { hash, prev } = candidate;
      const descends =
        version === floor.version
          ? !isBeatenByFloor(entity, candidate, rules)
          : prev !== undefined &&
            ((isNext && parents.has(prev)) || (version === floor.version + 1n && prev === floorHash));
      if (!descends) continue;
      descendants.add(candidate);
      hashes.add(hash);
    }
    parents = hashes;
    parentVersion = version;
  }
  return descendants;
}

/** Whether all editions from the floor back to a first version are available. */
function reachesStart<Candidate extends EditionLink>(
  { candidates }: RankedEntity<Candidate>,
  floor: EditionFloor,
): boolean {
  let link = candidates.find((candidate) => isAtFloor(candidate, floor, true));
  for (let step = 0; link && step < REFUSAL_WALK_LIMIT; step++) {
    const child = link;
    if (child.prev === undefined) return true;
    link = candidates.find((candidate) => isParent(candidate, child));
  }
  return false;
}
