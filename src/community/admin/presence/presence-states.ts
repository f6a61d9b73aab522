// Who is there now. All screens share it.
import { steadyMs } from '#src/core/clock.ts';
import type { CommunityId, Pubkey } from '#src/core/contracts/ids.ts';
import type { Release } from '#src/core/contracts/release.ts';
import { Listeners } from '#src/core/listeners.ts';
import { PRESENCE_LIFETIME_MS, type PresenceStates } from './presence-sessions.ts';

/** What this page does to hear of others and to be heard. Its times are those of the steady clock. */
export interface PresenceRun {
  readonly community: CommunityId;
  readonly account: Pubkey;
  readonly subscribedMs: number;
  /** When a relay last took a message that the account is there. */
  acceptedMs?: number | undefined;
}

const NOBODY: PresenceStates = new Map();
/** All others have been heard by then. */
const FULL_ROUND_MS = 35_000;

const listeners = new Listeners();
let states = NOBODY;
let run: PresenceRun | undefined;
let isLive = false;

export const presenceStates = (): PresenceStates => states;
export const subscribePresenceStates = (listener: () => void): Release => listeners.subscribe(listener);

/** Nothing while nobody can tell who is away. */
export const livePresenceStates = (
  community: CommunityId | undefined,
  account: Pubkey | undefined,
): PresenceStates | undefined =>
  isLive && run?.community === community && run?.account === account ? states : undefined;

/** Those who look hear of it only when somebody has come, gone or changed, or when it begins or ceases to be known. */
export function publishPresenceStates(next: PresenceStates): void {
  const isSame = next.size === states.size && [...next].every(([member, state]) => states.get(member) === state);
  const looksLive = run !== undefined && presenceLooksLive(run.community, run.account);
  if (isSame && looksLive === isLive) return;
  if (!isSame) states = next;
  isLive = looksLive;
  listeners.notify();
}

/** The release forgets everybody. */
export function beginPresenceRun(next: PresenceRun): Release {
  run = next;
  publishPresenceStates(NOBODY);
  return () => {
    if (run !== next) return;
    run = undefined;
    publishPresenceStates(NOBODY);
  };
}

/** Whether those who are not among the states are really away: before that, nobody should be shown as absent. */
export const presenceLooksLive = (community: CommunityId, account: Pubkey, atMs = steadyMs()): boolean =>
  run?.community === community &&
  run.account === account &&
  atMs - run.subscribedMs >= FULL_ROUND_MS &&
  run.acceptedMs !== undefined &&
  atMs - run.acceptedMs <= PRESENCE_LIFETIME_MS;
