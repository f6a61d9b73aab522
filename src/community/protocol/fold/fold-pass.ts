// One run over all of a community's editions. Its steps add to the state one kind after another, and each relies on
// what earlier ones determined, such as roles and bans.
import type { Pubkey } from '#src/core/contracts/ids.ts';
import { isKnownVersion } from '../authority.ts';
import { floorFor, type FoldedHeads, isAtFloor, RankedFloorMap, storeHead } from '../editions/edition-floor.ts';
import { type EditionGroups, editionsOf } from '../editions/edition-groups.ts';
import type { EditionLink } from '../editions/edition-link.ts';
import { perObject } from '../editions/per-object.ts';
import type { RosterSource } from '../roster/fold-ranked-roster.ts';
import { hasCommunityPermission } from '../roster/member-permissions.ts';
import { positionOf } from '../roster/outranks.ts';
import { EDITION } from '../kinds.ts';
import { holdsAll, LOWEST_POSITION } from '../roster/permissions.ts';
import { emptyRoster } from '../roster/role-index.ts';
import { isTenureServed, tenureBitsFor } from '../roster/tenure.ts';
import type { ChannelKey, ControlEdition, ControlSnapshotHints, ControlState, EditionFloor, Hex64 } from '../types.ts';
import { type CandidateOptions, type CandidateQuery, editionCandidates, pickEntityHead } from './edition-candidates.ts';
import { KIND_PERMISSIONS } from './kind-permissions.ts';

export interface FoldHints extends ControlSnapshotHints {
  /** The private channels that this member can read. */
  readonly heldChannels?: readonly ChannelKey[];
}

export interface FoldSource extends RosterSource {
  readonly hints: FoldHints;
  /** The ids of the rumors that were carried over to a new root. */
  readonly admittedIds?: ReadonlySet<Hex64>;
  readonly nowMs: number;
}

/** Computes what one kind of edition contributes to the state. */
export type FoldStep = (pass: FoldPass) => Partial<ControlState>;

export class FoldPass implements FoldedHeads {
  readonly source: FoldSource;
  /** The editions used in this run. `source.groups` has all of them. */
  readonly working: EditionGroups;
  /** Editions by these members can only be built on, unless a tenure vouches for them. */
  readonly excluded: ReadonlySet<Pubkey>;
  readonly heads: Map<Hex64, EditionFloor> = new RankedFloorMap();
  readonly headEditions = new Map<Hex64, ControlEdition>();
  readonly incomplete = new Set<Hex64>();
  state: ControlState;
  /** When the same editions may give a different state, in milliseconds. */
  validUntilMs = Number.POSITIVE_INFINITY;

  constructor(source: FoldSource, working: EditionGroups, excluded: ReadonlySet<Pubkey>) {
    const { heads, headEditions, incomplete } = this;
    this.source = source;
    this.working = working;
    this.excluded = excluded;
    this.state = {
      roster: emptyRoster,
      ownerHex: source.owner,
      channels: new Map(),
      banned: new Set(),
      bannedAt: new Map(),
      liveInviteLinks: new Set(),
      registriesByCreator: new Map(),
      pinLists: new Map(),
      signals: new Map(),
      heads,
      headEditions,
      incomplete,
    };
  }

  isExcluded({ author, hash }: EditionLink): boolean {
    return this.excluded.has(author) && !isTenureServed(this.state.tenure, author, hash);
  }

  /** Whether the author has these community permissions, or a tenure vouches for them. */
  hasRight(link: EditionLink, bits: bigint): boolean {
    const { author, hash } = link;
    const { roster, tenure } = this.state;
    if (this.isExcluded(link)) return false;
    return (
      hasCommunityPermission(roster, author, this.source.owner, bits) ||
      (tenure !== undefined && holdsAll(tenureBitsFor(tenure, author, hash, LOWEST_POSITION), bits))
    );
  }

  /** Whether the author may write this kind of edition. */
  isPermitted({ author, edition }: EditionLink): boolean {
    const permission = KIND_PERMISSIONS.get(edition.vsk);
    if (permission === undefined || this.excluded.has(author)) return false;
    return hasCommunityPermission(this.state.roster, author, this.source.owner, permission);
  }

  /** Whether the author cites a current grant, or a tenure makes that unnecessary. */
  hasAuthority({ author, cited, edition, hash }: EditionLink): boolean {
    const { ids, owner } = this.source;
    if (author === owner || isTenureServed(this.state.tenure, author, hash)) return true;
    const grant = ids.grant(author);
    return cited === grant && !!edition.authority && isKnownVersion(edition.authority, this.heads.get(grant));
  }

  /** Returns a test for editions whose authors have these permissions. */
  writtenWith(bits: bigint): (link: EditionLink) => boolean {
    return perObject((link: EditionLink) => this.hasRight(link, bits) && this.hasAuthority(link));
  }

  readonly rankOf = (author: Pubkey): number =>
    author === this.source.owner ? -1 : positionOf(this.state.roster, author);

  /** Whether the author was ever given a role by someone who was allowed to. */
  private readonly hasHadRole = ({ author }: EditionLink): boolean => {
    const { groups, ids, owner } = this.source;
    const grants = editionsOf(groups, EDITION.grant).get(ids.grant(author)) ?? [];
    return author === owner || grants.some((grant) => this.isPermitted(grant));
  };

  /** The editions that may become the head, best first. Those that fail `admit` are ignored. */
  candidatesOf(
    kind: string,
    entity: Hex64,
    links: readonly EditionLink[],
    admit: (link: EditionLink) => boolean,
  ): readonly EditionLink[] {
    const { hasHadRole, rankOf } = this;
    return editionCandidates(links, this.queryFor(kind, entity, links, { mode: 'filter', admit, hasHadRole, rankOf }));
  }

  /** Whether the entity has a floor whose edition is missing. */
  lacksFloor(kind: string, entity: Hex64): boolean {
    const floor = floorFor(this.source.floors, entity, kind);
    const links = editionsOf(this.source.groups, kind).get(entity) ?? [];
    return floor !== undefined && !links.some((link) => isAtFloor(link, floor));
  }

  queryFor(kind: string, entity: Hex64, links: readonly EditionLink[], options?: CandidateOptions): CandidateQuery {
    const { admittedIds, floors, owner } = this.source;
    const floor = floorFor(floors, entity, kind);
    // If the floor's edition was left out because its author is banned, it isn't missing, and earlier versions count
    // again.
    const isLeftOut = floor && !links.some((link) => isAtFloor(link, floor)) && !this.lacksFloor(kind, entity);
    return {
      floor: isLeftOut ? undefined : floor,
      owner,
      isCarriedOver: admittedIds !== undefined && links.some(({ id }) => admittedIds.has(id)),
      options,
      onGap: () => this.incomplete.add(entity),
    };
  }

  pickHead(candidates: readonly EditionLink[], accept: (link: EditionLink) => boolean): EditionLink | undefined {
    const head = pickEntityHead(candidates, this, accept, this.rankOf);
    const floor = head && floorFor(this.source.floors, head.entity, head.edition.vsk);
    if (head && floor && head.version < floor.version) storeHead(this, head, true);
    return head;
  }

  /** The head of an entity among the editions used in this run. It must pass `accept` as well as `admit`. */
  headOf(
    kind: string,
    entity: Hex64,
    admit: (link: EditionLink) => boolean,
    accept: (link: EditionLink) => boolean = () => true,
  ): EditionLink | undefined {
    const links = editionsOf(this.working, kind).get(entity) ?? [];
    const candidates = this.candidatesOf(kind, entity, links, admit);
    return this.pickHead(candidates, (link) => admit(link) && accept(link));
  }
}
