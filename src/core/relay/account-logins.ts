// A relay that has asked for a login may answer as if nothing had been sent to the account, until it has let it in.
import { steadyMs } from '../clock.ts';
import type { RelayUrl } from '../contracts/ids.ts';

/** Some relays take a login without a word. */
const ANSWER_MS = 10_000;

/** By relay, the login that it has not answered; nothing while the account has yet to sign one. */
const awaited = new Map<string, { readonly eventId: string; readonly sentMs: number } | undefined>();

export const noteAccountChallenge = (relay: string): void => void awaited.set(relay, undefined);

export function noteAccountLoginSent(relay: string, eventId: string): void {
  awaited.set(relay, { eventId, sentMs: steadyMs() });
}

/** Whether it was accepted doesn't matter: the relay knows who is asking. */
export function noteAccountLoginAnswer(relay: string, eventId: string): void {
  if (awaited.get(relay)?.eventId === eventId) awaited.delete(relay);
}

/** Each socket starts anew. */
export const forgetAccountLogin = (relay: string): void => void awaited.delete(relay);

/** Whether an empty answer of the relay says nothing about what was sent to the account. */
export function isAccountLoginPending(relay: RelayUrl): boolean {
  const login = awaited.get(relay);
  return awaited.has(relay) && (!login || steadyMs() - login.sentMs < ANSWER_MS);
}
