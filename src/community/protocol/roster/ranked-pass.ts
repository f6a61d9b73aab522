import { bytesToHex } from '@noble/hashes/utils.js';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import { isKnownVersion } from '../authority.ts';
import {
  type Admission,
  chooseRankedHead,
  type RankedEntity,
  type RankedHead,
  type RankedRules,
} from '../editions/choose-ranked-head.ts';
import { floorOf, isAtFloor } from '../editions/edition-floor.ts';
import type { EditionLink } from '../editions/edition-link.ts';
import type { EntityIds } from '../editions/entity-ids-of.ts';
import { perObject } from '../editions/per-object.ts';
import type { EditionFloor, Grant, Hex64, Role, Roster, SealedTenure, TenureEntry } from '../types.ts';
import { BoundedMap } from '#src/core/bounded-map.ts';
import { holdsAll, PERMISSIONS } from './permissions.ts';
import type { GrantCandidate, RankedCandidates, RoleCandidate, TenureCandidate } from './ranked-candidates.ts';
import { RoleIndex } from './role-index.ts';
import { isTenureServed, tenureBitsFor } from './tenure.ts';

export interface RosterHead {
  readonly link: EditionLink;
  readonly rebased: boolean;
}

export interface RankedRoster {
  readonly roster: Roster;
  readonly heads: ReadonlyMap<Hex64, RosterHead>;
  readonly tenure: SealedTenure;
  /** Entities with missing editions. */
  readonly gapped: ReadonlySet<Hex64>;
  /** Whether the editions of all floors are available. */
  readonly isComplete: boolean;
}

type Rules<Candidate extends EditionLink> = Pick<RankedRules<Candidate>, 'rankOf' | 'admit'>;

const { MANAGE_ROLES } = PERMISSIONS;

// Caches the result for each entity: a community can have thousands, and a new pass or edition affects only a few.
const judgedEntities = new WeakMap<
  readonly EditionLink[],
  { readonly basis: readonly unknown[]; readonly result: RankedHead<EditionLink> }
>();
const authorsOf = perObject((candidates: readonly EditionLink[]) => [
  ...new Set(candidates.map(({ author }) => author)),
]);
const roleIdsOf = perObject((candidates: readonly GrantCandidate[]) => [
  ...new Set(candidates.flatMap(({ grant }) => grant.roleIds)),
]);

/** Everything in the roster that concerns an author. */
interface Standing {
  readonly facts: readonly unknown[];
  /** Identical for equal facts, even across folds. */
  readonly token: object;
}

const tokens = new BoundedMap<string, object>(1_024);

const isSameList = (a: readonly unknown[], b: readonly unknown[]): boolean =>
  a.length === b.length && a.every((value, index) => value === b[index]);

/** The standings computed by the pass that produced a roster, for reuse by the next pass. */
const standingsOf = new WeakMap<RankedRoster, ReadonlyMap<Pubkey, Standing>>();

/** Folds all candidates once, judging each author by the roster from the previous pass. */
export class RankedPass {
  private readonly table: RankedCandidates;
  private readonly ids: EntityIds;
  private readonly owner: Pubkey;
  private readonly excluded: ReadonlySet<Pubkey>;
  private readonly previous: RankedRoster;
  private readonly roles: RoleIndex;
  private readonly roleEntities: ReadonlySet<Hex64>;
  private readonly heads = new Map<Hex64, RosterHead>();
  private readonly gapped: Set<Hex64>;
  private readonly standings = new Map<Pubkey, Standing>();
  private readonly standingsBefore: ReadonlyMap<Pubkey, Standing>;

  constructor(
    table: RankedCandidates,
    ids: EntityIds,
    owner: Pubkey,
    excluded: ReadonlySet<Pubkey>,
    previous: RankedRoster,
  ) {
    this.table = table;
    this.ids = ids;
    this.owner = owner;
    this.excluded = excluded;
    this.previous = previous;
    this.roles = new RoleIndex(previous.roster);
    this.roleEntities = new Set(table.roles.map(({ entity }) => entity));
    this.gapped = new Set(table.withheld);
    this.standingsBefore = standingsOf.get(previous) ?? new Map();
  }

  run(): RankedRoster {
    const { gapped, heads, table } = this;
    const tenure = this.foldTenures();
    const roster = { ...this.foldRoles(), grants: this.foldGrants() };
    const result = { roster, heads, tenure, gapped, isComplete: table.isComplete };
    standingsOf.set(result, this.standings);
    return result;
  }

  private foldTenures(): SealedTenure {
    const tenure = new Map<Pubkey, TenureEntry[]>();
    const rules: Rules<TenureCandidate> = {
      rankOf: ({ entries }) => smallest(entries.map(({ position }) => position)),
      admit: (candidate) => {
        const { author, entries, member } = candidate;
        if (member === author || member === this.owner || this.isRefused(candidate)) return 'refused';
        const mayVouch = entries.every(({ bits, position }) => this.mayAct(candidate, position, MANAGE_ROLES | bits));
        return mayVouch ? {} : 'refused';
      },
    };
    for (const entity of this.table.tenures) {
      const { head } = this.choose(entity, rules);
      if (head) tenure.set(head.member, [...(tenure.get(head.member) ?? []), ...head.entries]);
    }
    return tenure;
  }

  private foldRoles(): Omit<Roster, 'grants'> {
    const roles: Role[] = [];
    let everyone: Pick<Roster, 'everyone' | 'legacyChannels'> = {};
    const rules: Rules<RoleCandidate> = {
      rankOf: rankOfRole,
      admit: (candidate, rank) => {
        if (candidate.kind === 'history' || this.isRefused(candidate)) return 'refused';
        const mayWrite = this.mayAct(candidate, rank, MANAGE_ROLES | candidate.role.permissions);
        return mayWrite ? { rank: rankOfRole(candidate) } : 'refused';
      },
    };
    for (const entity of this.table.roles) {
      const { accepted, head } = this.choose(entity, rules);
      const deletion = standingDeletion(accepted, rules);
      if (deletion) {
        this.heads.set(entity.entity, { link: deletion, rebased: isBehindFloor(deletion, entity.floor) });
      } else if (head?.kind === 'everyone') {
        const { legacyChannels, role } = head;
        everyone = { everyone: role.permissions, ...(legacyChannels && { legacyChannels }) };
      } else if (head?.kind === 'live') {
        roles.push(head.role);
      }
    }
    return { roles, ...everyone };
  }

  private foldGrants(): Grant[] {
    const { excluded, ids, owner, roleEntities, roles } = this;
    const grants: Grant[] = [];
    const rankOf = ({ grant }: GrantCandidate): number | undefined =>
      smallest(
        grant.roleIds.flatMap((roleId) => (roleId === ids.everyone ? [] : (roles.role(roleId)?.position ?? []))),
      );
    const rules: Rules<GrantCandidate> = {
      rankOf,
      admit: (candidate, rank) => {
        const { author, edition, grant } = candidate;
        if (this.isRefused(candidate)) return 'refused';
        if (author === owner) return { rank: rankOf(candidate) };
        // Without a citation, a grant must contain a role that has existed.
        const isFounded =
          !!edition.authority ||
          this.isCovered(candidate) ||
          grant.roleIds.some((roleId) => roleId !== ids.everyone && roleEntities.has(roleId));
        const mayGrant = isFounded && grant.member !== owner && this.mayAct(candidate, rank, MANAGE_ROLES);
        return mayGrant ? { rank: rankOf(candidate) } : 'refused';
      },
    };
    for (const entity of this.table.grants) {
      const { candidates } = entity;
      const member = candidates[0]?.grant.member;
      if (member === undefined || excluded.has(member)) continue;
      const ranks = roleIdsOf(candidates).map((roleId) => roles.role(roleId)?.position ?? roleEntities.has(roleId));
      const { head } = this.choose(entity, rules, ranks);
      const roleIds = head?.grant.roleIds.filter((roleId) => roleId !== ids.everyone && roles.role(roleId)) ?? [];
      if (head && roleIds.length > 0) grants.push({ ...head.grant, roleIds });
    }
    return grants;
  }

  private standingOf(author: Pubkey): object {
    const known = this.standings.get(author);
    if (known) return known.token;
    const { excluded, ids, previous, roles, standingsBefore } = this;
    const held = roles.held.get(author) ?? [];
    const grant = previous.heads.get(ids.grant(author))?.link.id;
    const tenure = previous.tenure.get(author) ?? [];
    const facts = [grant, held.length, ...held, ...tenure];
    const before = standingsBefore.get(author);
    const token =
      before && isSameList(before.facts, facts)
        ? before.token
        : tokens.recall(
            JSON.stringify([
              author,
              excluded.has(author),
              grant,
              held.map(({ permissions, position }) => [position, String(permissions)]),
              tenure.map(({ bits, heads, position }) => [position, String(bits), [...heads]]),
            ]),
            () => ({}),
          );
    this.standings.set(author, { facts, token });
    return token;
  }

  /** Determines the head of an entity. `facts`: what the result depends on besides the candidates and their authors. */
  private choose<Candidate extends EditionLink>(
    entity: RankedEntity<Candidate>,
    rules: Rules<Candidate>,
    facts: readonly unknown[] = [],
  ): { readonly accepted: ReadonlySet<Candidate>; readonly head?: Candidate } {
    const { accepted, beyond, choice } = this.judge(entity, rules, facts);
    if (beyond) this.gapped.add(entity.entity);
    if (!('head' in choice)) return { accepted };
    this.heads.set(entity.entity, { link: choice.head, rebased: choice.kind === 'head' && choice.rebased });
    return { accepted, head: choice.head };
  }

  private judge<Candidate extends EditionLink>(
    entity: RankedEntity<Candidate>,
    rules: Rules<Candidate>,
    facts: readonly unknown[],
  ): RankedHead<Candidate> {
    const { candidates, floor } = entity;
    const { isComplete } = this.table;
    const authors = floor?.author ? [floor.author, ...authorsOf(candidates)] : authorsOf(candidates);
    const basis = [floor, isComplete, ...facts, ...authors.map((author) => this.standingOf(author))];
    const judged = judgedEntities.get(candidates);
    if (judged && isSameList(judged.basis, basis)) return judged.result as RankedHead<Candidate>;
    const result = chooseRankedHead(entity, {
      ...rules,
      owner: this.owner,
      roles: this.roles,
      isRosterComplete: isComplete,
      mustRebase: floor !== undefined && this.lostItsAuthor(floor),
    });
    judgedEntities.set(candidates, { basis, result });
    return result;
  }

  /** Whether it was written by an excluded member or with an invalid citation. */
  private isRefused(candidate: EditionLink): boolean {
    const { author, edition } = candidate;
    if (this.isCovered(candidate)) return false;
    return this.excluded.has(author) || (edition.authority !== undefined && !this.citesHeldGrant(candidate));
  }

  private isCovered({ author, hash }: EditionLink): boolean {
    return isTenureServed(this.previous.tenure, author, hash);
  }

  private citesHeldGrant({ author, cited, edition }: EditionLink): boolean {
    if (author === this.owner) return true;
    const grant = this.ids.grant(author);
    const head = this.previous.heads.get(grant)?.link.edition;
    return cited === grant && !!edition.authority && isKnownVersion(edition.authority, head && floorOf(head));
  }

  /** Whether the author's roles above the position, together with their tenure, have all these permissions. */
  private mayAct({ author, hash }: EditionLink, position: number, bits: bigint): boolean {
    if (author === this.owner) return true;
    const vouched = tenureBitsFor(this.previous.tenure, author, hash, position);
    return holdsAll(this.roles.permissionsAbove(author, position) | vouched, bits);
  }

  private lostItsAuthor({ author, hash }: EditionFloor): boolean {
    if (author === undefined || !this.excluded.has(author)) return false;
    return !isTenureServed(this.previous.tenure, author, bytesToHex(hash));
  }
}

const rankOfRole = ({ kind, role }: RoleCandidate): number | undefined =>
  kind === 'live' || kind === 'everyone' ? role.position : undefined;

const smallest = (positions: readonly number[]): number | undefined =>
  positions.length > 0 ? Math.min(...positions) : undefined;

/** A deletion overrides newer versions of the role if its author could have deleted those too. */
function standingDeletion(
  accepted: ReadonlySet<RoleCandidate>,
  { admit }: { readonly admit: (candidate: RoleCandidate, rank: number) => Admission },
): RoleCandidate | undefined {
  const candidates = [...accepted];
  const live = candidates.filter(({ kind }) => kind === 'live');
  // Candidates are sorted newest first, so this finds the newest valid deletion.
  return candidates.find((deletion) => {
    if (deletion.kind !== 'deleted') return false;
    const rank = smallest(live.flatMap(({ role, version }) => (version >= deletion.version ? role.position : [])));
    return rank === undefined || admit(deletion, rank) !== 'refused';
  });
}

const isBehindFloor = (deletion: RoleCandidate, floor: EditionFloor | undefined): boolean =>
  floor !== undefined &&
  (deletion.version < floor.version || (deletion.version === floor.version && !isAtFloor(deletion, floor, true)));
