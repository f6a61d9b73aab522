import type { Pubkey } from '#src/core/contracts/ids.ts';
import { MAX_AHEAD_MS } from '#src/community/protocol/guestbook/admitted-rumors.ts';
import { foldNicknames } from '#src/community/protocol/guestbook/fold-nicknames.ts';
import { foldTimeouts, isTimeoutActive } from '#src/community/protocol/guestbook/fold-timeouts.ts';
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
import type { Community, ControlState, PlainRumor } from '#src/community/protocol/types.ts';
import { guestbookCoalesceOptions } from './guestbook-context.ts';
import { guestbookRights } from './load-guestbook-extras.ts';

/** What a guestbook says of its members. */
export interface GuestbookState {
  /** The latest entry of each. */
  readonly coalesced: GuestbookStates;
  readonly history: GuestbookHistory;
  readonly refound: RefoundSnapshot | undefined;
  /** Which entries count. */
  readonly coalesceOpts: GuestbookContext;
  readonly timeouts: ReadonlyMap<Pubkey, MemberTimeout>;
  readonly nicknames: ReadonlyMap<Pubkey, string>;
  /** In milliseconds: by then a time-out has ended, or an entry counts that is dated ahead. */
  readonly validUntil: number;
}

interface Inputs {
  readonly roots: string;
  readonly controlState: ControlState | undefined;
  readonly dissolvedAtMs: number | undefined;
}

/** The last state of each list of rumors: all screens that show a community share it. */
const derived = new WeakMap<readonly PlainRumor[], { readonly inputs: Inputs; readonly state: GuestbookState }>();

/** The same object until something in it would be different. */
export function deriveGuestbookState(
  community: Community,
  rumors: readonly PlainRumor[],
  controlState: ControlState | undefined,
  dissolvedAtMs: number | undefined,
  nowMs: number,
): GuestbookState {
  const inputs = { roots: rootsOf(community), controlState, dissolvedAtMs };
  const known = derived.get(rumors);
  const isSame =
    known?.inputs.roots === inputs.roots &&
    known.inputs.controlState === controlState &&
    known.inputs.dissolvedAtMs === dissolvedAtMs;
  if (isSame && nowMs < known.state.validUntil) return known.state;

  const aheadUntil = earliest(rumors.flatMap(({ ms }) => (ms > nowMs + MAX_AHEAD_MS ? ms - MAX_AHEAD_MS : [])));
  // An ended time-out changes nothing about who belongs here.
  const facts =
    isSame && known.state.coalesceOpts.nowMs + MAX_AHEAD_MS >= newestOf(rumors)
      ? known.state
      : foldFacts(community, rumors, controlState, dissolvedAtMs, nowMs);
  const { coalesced, coalesceOpts, history, refound } = facts;
  const { nicknames, timeouts } = foldModeration(community, rumors, controlState, nowMs);
  const endsMs = [...timeouts.values()].flatMap((timeout) =>
    isTimeoutActive(timeout, nowMs) ? timeout.until * 1000 : [],
  );
  const validUntil = earliest([aheadUntil, ...endsMs]);
  const state = { coalesced, coalesceOpts, history, refound, timeouts, nicknames, validUntil };
  derived.set(rumors, { inputs, state });
  return state;
}

function foldFacts(
  community: Community,
  rumors: readonly PlainRumor[],
  controlState: ControlState | undefined,
  dissolvedAtMs: number | undefined,
  nowMs: number,
): Pick<GuestbookState, 'coalesced' | 'coalesceOpts' | 'history' | 'refound'> {
  const coalesceOpts = guestbookCoalesceOptions(community, controlState, nowMs, dissolvedAtMs);
  return {
    coalesceOpts,
    coalesced: latestGuestbookStates(rumors, coalesceOpts),
    history: guestbookHistory(rumors, coalesceOpts),
    refound: refoundSnapshot(rumors, coalesceOpts),
  };
}

/** Without the roles nobody knows whose word counts. */
function foldModeration(
  community: Community,
  rumors: readonly PlainRumor[],
  controlState: ControlState | undefined,
  nowMs: number,
): Pick<GuestbookState, 'timeouts' | 'nicknames'> {
  if (!controlState) return { timeouts: new Map(), nicknames: new Map() };
  const { banned, ownerHex } = controlState;
  const context = { ...guestbookRights(controlState, community.id), nowMs, banned, ownerHex };
  const timeouts = foldTimeouts(rumors, context);
  const livePk = currentGuestbookStreamKey(community).pk;
  const live = rumors.filter(({ streamPk }) => streamPk === livePk);
  const nicknames = foldNicknames(live, { ...context, timeouts });
  return { timeouts, nicknames: new Map(Array.from(nicknames, ([member, { nick }]) => [member, nick])) };
}

function rootsOf({ heldRoots, idHex, refounder, rootEpoch }: Community): string {
  const held = heldRoots.map((root) => `${root.epoch}/${root.refounder ?? ''}`).join();
  return `${idHex}:${rootEpoch}:${refounder ?? ''}:${held}`;
}

const earliest = (times: readonly number[]): number =>
  times.reduce((first, ms) => Math.min(first, ms), Number.POSITIVE_INFINITY);
const newestOf = (rumors: readonly PlainRumor[]): number => rumors.reduce((last, { ms }) => Math.max(last, ms), 0);
