// Holds an invitation to sign up, from a /join link until the sign-up wizard takes it.
import { normalizeRelayList } from '#src/core/config/relay-url.ts';
import type { RelayUrl } from '#src/core/contracts/ids.ts';

const MAX_RELAYS = 8;
const MAX_NAME_LENGTH = 48;

export interface SignupInvitation {
  readonly relays: readonly RelayUrl[];
  /** The name of the person or community that invites, according to the link. */
  readonly name?: string;
}

let pending: SignupInvitation | undefined;

export const getPendingSignupInvitation = (): SignupInvitation | undefined => pending;
export function setPendingSignupInvitation(invitation: SignupInvitation): void {
  pending = invitation;
}
export function clearPendingSignupInvitation(): void {
  pending = undefined;
}

/** Parses the query of a /join link; null if it names no relay. */
export function parseSignupInvitation(query: string): SignupInvitation | null {
  const params = new URLSearchParams(query);
  const addresses = params.getAll('relay').flatMap((value) => value.split(','));
  const relays = normalizeRelayList(addresses).slice(0, MAX_RELAYS);
  if (relays.length === 0) return null;
  const name = (params.get('name') ?? '')
    .replace(/\p{Cc}/gu, '')
    .trim()
    .slice(0, MAX_NAME_LENGTH)
    // Removes half of a surrogate pair that was cut.
    .replace(/[\uD800-\uDBFF]$/, '');
  return name ? { relays, name } : { relays };
}
