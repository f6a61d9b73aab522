// The current presence of members, shared by all screens.
import { steadyMs } from '#src/core/clock.ts';
import type { CommunityId, Pubkey } from '#src/core/contracts/ids.ts';
import type { Release } from '#src/core/contracts/release.ts';
import { Listeners } from '#src/core/listeners.ts';
import { PRESENCE_LIFETIME_MS, type PresenceStates } from './presence-sessions.ts';

/** The page's presence subscription. Its times are `steadyMs`. */
export interface PresenceRun {
  readonly community: CommunityId;
  readonly account: Pubkey;
  readonly subscribedMs: number;
  /** When a relay last accepted the account's own presence message. */
  acceptedMs?: number | undefined;
}

const NOBODY: PresenceStates = new Map();
/** Everyone else has announced themselves by then. */
const FULL_ROUND_MS = 35_000;

const listeners = new Listeners();
let states = NOBODY;
let run: PresenceRun | undefined;
let isLive = false;

export const presenceStates = (): PresenceStates => states;
export const subscribePresenceStates = (listener: () => void): Release => listeners.subscribe(listener);

/** `undefined` while it isn't known who is away. */
export const livePresenceStates = (
  community: CommunityId | undefined,
  account: Pubkey | undefined,
): PresenceStates | undefined =>
  isLive && run?.community === community && run?.account === account ? states : undefined;

/** Notifies listeners only if a state has changed, or if the states become or cease to be reliable. */
export function publishPresenceStates(next: PresenceStates): void {
  const isSame = next.size === states.size && [...next].every(([member, state]) => states.get(member) === state);
  const looksLive = run !== undefined && presenceLooksLive(run.community, run.account);
  if (isSame && looksLive === isLive) return;
  if (!isSame) states = next;
  isLive = looksLive;
  listeners.notify();
}

/** The returned function ends the run and clears all states. */
export function beginPresenceRun(next: PresenceRun): Release {
  run = next;
  publishPresenceStates(NOBODY);
  return () => {
    if (run !== next) return;
    run = undefined;
    publishPresenceStates(NOBODY);
  };
}

/** Whether members without a state are really away. Until then, no one should be shown as absent. */
export const presenceLooksLive = (community: CommunityId, account: Pubkey, atMs = steadyMs()): boolean =>
  run?.community === community &&
  run.account === account &&
  atMs - run.subscribedMs >= FULL_ROUND_MS &&
  run.acceptedMs !== undefined &&
  atMs - run.acceptedMs <= PRESENCE_LIFETIME_MS;
