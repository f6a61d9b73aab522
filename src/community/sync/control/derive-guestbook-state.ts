import { BoundedMap } from '#src/core/bounded-map.ts';
import type { CommunityId, Pubkey } from '#src/core/contracts/ids.ts';
import { parseAuthorityTag } from '#src/community/protocol/authority.ts';
import { MAX_AHEAD_MS, moderationRumors, targetOf } from '#src/community/protocol/guestbook/admitted-rumors.ts';
import { foldNicknames } from '#src/community/protocol/guestbook/fold-nicknames.ts';
import { foldTimeouts, isTimeoutActive } from '#src/community/protocol/guestbook/fold-timeouts.ts';
import { givenRoots } from '#src/community/protocol/guestbook/given-roots.ts';
import { guestbookHistory } from '#src/community/protocol/guestbook/guestbook-history.ts';
import { currentGuestbookStreamKey } from '#src/community/protocol/guestbook/guestbook-stream-keys.ts';
import { latestGuestbookStates, refoundSnapshot } from '#src/community/protocol/guestbook/latest-guestbook-states.ts';
import type {
  GuestbookContext,
  GuestbookHistory,
  GuestbookStates,
  MemberTimeout,
  RefoundSnapshot,
} from '#src/community/protocol/guestbook/types.ts';
import {
  GUESTBOOK_KICK_KIND,
  GUESTBOOK_MEMBERSHIP_KIND,
  GUESTBOOK_SNAPSHOT_KIND,
} from '#src/community/protocol/kinds.ts';
import type { Community, ControlState, Epoch, PlainRumor } from '#src/community/protocol/types.ts';
import { guestbookCoalesceOptions, guestbookRights } from './guestbook-context.ts';

/** What the guestbook says about the members of a community. */
export interface GuestbookState {
  /** Each member's latest entry. */
  readonly coalesced: GuestbookStates;
  readonly history: GuestbookHistory;
  readonly refound: RefoundSnapshot | undefined;
  /** `undefined` until the member list of the current root is complete. */
  readonly given: ReadonlyMap<Pubkey, Epoch> | undefined;
  /** Determines which entries count. */
  readonly coalesceOpts: GuestbookContext;
  readonly timeouts: ReadonlyMap<Pubkey, MemberTimeout>;
  readonly nicknames: ReadonlyMap<Pubkey, string>;
  /** In milliseconds: when the next time-out ends, or when an entry starts to count that is dated in the future. */
  readonly validUntil: number;
}

interface Inputs {
  readonly roots: string;
  readonly controlState: ControlState | undefined;
  readonly dissolvedAtMs: number | undefined;
}

interface Derived {
  readonly rumors: readonly PlainRumor[];
  readonly inputs: Inputs;
  readonly state: GuestbookState;
}

/** The latest state for each list of rumors. All screens of a community share it. */
const derived = new WeakMap<readonly PlainRumor[], Derived>();
/** The latest state of each community. If few entries were added, the next state is derived from it. */
const latest = new BoundedMap<CommunityId, WeakRef<Derived>>(64);

/** Returns the same object until something in it changes. */
export function deriveGuestbookState(
  community: Community,
  rumors: readonly PlainRumor[],
  controlState: ControlState | undefined,
  dissolvedAtMs: number | undefined,
  nowMs: number,
): GuestbookState {
  const inputs = { roots: rootsOf(community), controlState, dissolvedAtMs };
  const known = derived.get(rumors);
  const isSame = known?.inputs.roots === inputs.roots && known.inputs.dissolvedAtMs === dissolvedAtMs;
  if (isSame && known.inputs.controlState === controlState && nowMs < known.state.validUntil) return known.state;

  const aheadUntil = earliest(rumors.filter(({ ms }) => ms > nowMs + MAX_AHEAD_MS).map(({ ms }) => ms - MAX_AHEAD_MS));
  const coalesceOpts = guestbookCoalesceOptions(community, controlState, nowMs, dissolvedAtMs);
  const before = known ?? latest.get(community.idHex)?.deref();
  const facts =
    (before?.inputs.roots === inputs.roots && factsAfter(before, community, rumors, coalesceOpts)) ||
    foldFacts(community, rumors, coalesceOpts);
  const { nicknames, timeouts } = foldModeration(community, rumors, controlState, nowMs, before?.state.nicknames);
  const endsMs = [...timeouts.values()].flatMap((timeout) =>
    isTimeoutActive(timeout, nowMs) ? timeout.until * 1000 : [],
  );
  const state = { ...facts, coalesceOpts, timeouts, nicknames, validUntil: earliest([aheadUntil, ...endsMs]) };
  const next = { rumors, inputs, state };
  derived.set(rumors, next);
  latest.renew(community.idHex, new WeakRef(next));
  return state;
}

type Facts = Pick<GuestbookState, 'coalesced' | 'given' | 'history' | 'refound'>;

const NOBODY: ReadonlySet<Pubkey> = new Set();

function foldFacts(community: Community, rumors: readonly PlainRumor[], context: GuestbookContext): Facts {
  // People who were given the root still have it after its founder is banned.
  const isListed = refoundSnapshot(rumors, { ...context, banned: NOBODY }) !== undefined;
  return {
    coalesced: latestGuestbookStates(rumors, context),
    history: guestbookHistory(rumors, context),
    refound: refoundSnapshot(rumors, context),
    given: isListed ? givenRoots(community, rumors, context.banned) : undefined,
  };
}

/**
 * Updates the members of a large community incrementally: usually one of them changes at a time, and a new role or an
 * expired time-out changes none. Returns `undefined` if more may have changed.
 */
function factsAfter(
  { rumors: before, state }: Derived,
  community: Community,
  rumors: readonly PlainRumor[],
  context: GuestbookContext,
): Facts | undefined {
  const { coalesceOpts, coalesced, given, history, refound } = state;
  // Entries that were dated in the future may have started to count.
  if (newestOf(before) > coalesceOpts.nowMs + MAX_AHEAD_MS) return undefined;
  if (!areSameMembers(coalesceOpts.banned, context.banned)) return undefined;
  // New rumors come first.
  const newCount = rumors.length - before.length;
  if (newCount < 0 || !before.every((rumor, at) => rumor === rumors[at + newCount])) return undefined;
  const added = rumors.slice(0, newCount);
  const kicks = before.filter(({ kind }) => kind === GUESTBOOK_KICK_KIND);
  const countsAsBefore = (kick: PlainRumor) => isKickValid(kick, coalesceOpts) === isKickValid(kick, context);
  if (!kicks.every(countsAsBefore) || added.some(({ kind }) => kind === GUESTBOOK_SNAPSHOT_KIND)) return undefined;

  const about = new Set(
    added.flatMap((rumor) => {
      if (rumor.kind === GUESTBOOK_MEMBERSHIP_KIND) return rumor.author;
      return (rumor.kind === GUESTBOOK_KICK_KIND && targetOf(rumor)) || [];
    }),
  );
  const nowGiven = given && givenRoots(community, added, context.banned, given);
  if (about.size === 0) return { coalesced, given: nowGiven, history, refound };
  const ofThem = rumors.filter(({ author, kind }) => kind !== GUESTBOOK_MEMBERSHIP_KIND || about.has(author));
  const inContext = { ...context, about };
  return {
    coalesced: withMembers(coalesced, about, latestGuestbookStates(ofThem, inContext)),
    history: withMembers(history, about, guestbookHistory(ofThem, inContext)),
    refound,
    given: nowGiven,
  };
}

function isKickValid(kick: PlainRumor, context: GuestbookContext): boolean {
  const target = targetOf(kick);
  return target !== undefined && context.canKick(kick.author, target, parseAuthorityTag(kick.tags), kick.ms);
}

const areSameMembers = (a: ReadonlySet<Pubkey> = new Set(), b: ReadonlySet<Pubkey> = new Set()): boolean =>
  a === b || (a.size === b.size && [...a].every((member) => b.has(member)));

function withMembers<Value>(
  all: ReadonlyMap<Pubkey, Value>,
  members: ReadonlySet<Pubkey>,
  next: ReadonlyMap<Pubkey, Value>,
): ReadonlyMap<Pubkey, Value> {
  const changed = new Map(all);
  for (const member of members) {
    const value = next.get(member);
    if (value === undefined) changed.delete(member);
    else changed.set(member, value);
  }
  return changed;
}

const NO_TIMEOUTS: GuestbookState['timeouts'] = new Map();
const NO_NICKNAMES: GuestbookState['nicknames'] = new Map();

/**
 * Without the roles, it is unknown whose moderation counts. Returns the same maps if nothing in them has changed, because
 * everything that shows a name depends on them.
 */
function foldModeration(
  community: Community,
  rumors: readonly PlainRumor[],
  controlState: ControlState | undefined,
  nowMs: number,
  before = NO_NICKNAMES,
): Pick<GuestbookState, 'timeouts' | 'nicknames'> {
  if (!controlState) return { timeouts: NO_TIMEOUTS, nicknames: NO_NICKNAMES };
  const { banned, ownerHex } = controlState;
  const context = { ...guestbookRights(controlState, community.id), nowMs, banned, ownerHex };
  // Leaves out joins, which are nearly all entries.
  const others = moderationRumors(rumors);
  const timeouts = foldTimeouts(others, context);
  const livePk = currentGuestbookStreamKey(community).pk;
  const live = others.filter(({ streamPk }) => streamPk === livePk);
  const given = foldNicknames(live, { ...context, timeouts });
  const nicknames = new Map(Array.from(given, ([member, { nick }]) => [member, nick]));
  const isSame =
    before.size === nicknames.size && [...nicknames].every(([member, nick]) => before.get(member) === nick);
  return { timeouts: timeouts.size > 0 ? timeouts : NO_TIMEOUTS, nicknames: isSame ? before : nicknames };
}

function rootsOf({ heldRoots, idHex, refounder, rootEpoch }: Community): string {
  const held = heldRoots.map((root) => `${root.epoch}/${root.refounder ?? ''}`).join();
  return `${idHex}:${rootEpoch}:${refounder ?? ''}:${held}`;
}

const earliest = (times: readonly number[]): number =>
  times.reduce((first, ms) => Math.min(first, ms), Number.POSITIVE_INFINITY);
const newestOf = (rumors: readonly PlainRumor[]): number => rumors.reduce((last, { ms }) => Math.max(last, ms), 0);
