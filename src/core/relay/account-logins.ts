// The account's own login to each relay, on its current socket. A relay that has asked for it may answer as if nothing
// had been sent to the account, until it has accepted the login.
import { steadyMs } from '../clock.ts';
import type { Release } from '../contracts/release.ts';
import { Listeners } from '../listeners.ts';

interface AccountLogin {
  /** Absent while the account still has to sign. */
  readonly eventId?: string;
  /** Absent until the relay has answered. */
  readonly isAccepted?: boolean;
  /** When it was sent or answered, on the steady clock. */
  readonly changedMs?: number;
}

/** After this time, a relay that was busy may accept the same login if it gets it again. */
const AGAIN_MS = 5_000;

const logins = new Map<string, AccountLogin>();
const accepted = new Listeners<[relay: string]>();

/** Notifies when a relay, given by its normalised address, has accepted the account's login. */
export const onAccountAccepted = (listener: (relay: string) => void): Release => accepted.subscribe(listener);

export const noteAccountChallenge = (relay: string): void => void logins.set(relay, {});
export const noteAccountLoginSent = (relay: string, eventId: string): void =>
  void logins.set(relay, { eventId, changedMs: steadyMs() });

export function noteAccountLoginAnswer(relay: string, eventId: string, isAccepted: boolean): void {
  if (logins.get(relay)?.eventId !== eventId) return;
  logins.set(relay, { eventId, isAccepted, changedMs: steadyMs() });
  if (isAccepted) accepted.notify(relay);
}

/** Logins are per socket. */
export const forgetAccountLogin = (relay: string): void => void logins.delete(relay);

/** Whether the relay has accepted the login; undefined if it hasn't asked for one or hasn't answered yet. */
export const isAccountAccepted = (relay: string): boolean | undefined => logins.get(relay)?.isAccepted;

/** Whether it is pointless to send the same login again, at least for now. */
export function isAccountLoginDone(relay: string): boolean {
  const { changedMs = -Infinity, isAccepted } = logins.get(relay) ?? {};
  return isAccepted === true || steadyMs() - changedMs < AGAIN_MS;
}
