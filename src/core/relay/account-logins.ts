// A relay that has asked for a login may answer as if nothing had been sent to the account, until the account has
// logged in.
import { steadyMs } from '../clock.ts';
import type { RelayUrl } from '../contracts/ids.ts';

/** Some relays accept a login without answering it. */
const ANSWER_MS = 10_000;

/** By relay, the login that it hasn't answered; undefined while the account still has to sign one. */
const awaited = new Map<string, { readonly eventId: string; readonly sentMs: number } | undefined>();

export const noteAccountChallenge = (relay: string): void => void awaited.set(relay, undefined);

export function noteAccountLoginSent(relay: string, eventId: string): void {
  awaited.set(relay, { eventId, sentMs: steadyMs() });
}

/** Whether the login was accepted doesn't matter: either way the relay knows which account is asking. */
export function noteAccountLoginAnswer(relay: string, eventId: string): void {
  if (awaited.get(relay)?.eventId === eventId) awaited.delete(relay);
}

/** Logins are per socket. */
export const forgetAccountLogin = (relay: string): void => void awaited.delete(relay);

/** Whether an empty answer of this relay is inconclusive for events sent to the account. */
export function isAccountLoginPending(relay: RelayUrl): boolean {
  const login = awaited.get(relay);
  return awaited.has(relay) && (!login || steadyMs() - login.sentMs < ANSWER_MS);
}
