// The account's own login to each relay, on its current socket. A relay that has asked for it may answer as if nothing
// had been sent to the account, until it has accepted the login.

interface AccountLogin {
  /** Absent while the account still has to sign. */
  readonly eventId?: string;
  /** Absent until the relay has answered. */
  readonly isAccepted?: boolean;
}

const logins = new Map<string, AccountLogin>();

export const noteAccountChallenge = (relay: string): void => void logins.set(relay, {});
export const noteAccountLoginSent = (relay: string, eventId: string): void => void logins.set(relay, { eventId });

export function noteAccountLoginAnswer(relay: string, eventId: string, isAccepted: boolean): void {
  if (logins.get(relay)?.eventId === eventId) logins.set(relay, { eventId, isAccepted });
}

/** Logins are per socket. */
export const forgetAccountLogin = (relay: string): void => void logins.delete(relay);

/** Whether the relay has accepted the login; undefined if it hasn't asked for one or hasn't answered yet. */
export const isAccountAccepted = (relay: string): boolean | undefined => logins.get(relay)?.isAccepted;
