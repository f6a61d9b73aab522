import { normalizeRelayUrl } from '../config/relay-url.ts';
import { RelaySubscriptionClosedError } from '../contracts/errors.ts';
import type { RelayPool } from '../contracts/relay.ts';

/** Whether connecting to this relay waits until the reader asks for it. */
export type IsRelayHeld = (url: string) => boolean;

/** Represents any unknown relay. */
const UNKNOWN_RELAY = 'wss://relay.invalid';

/** Whether connections can be held back here. If the reader asks for them, more may be found. */
export const holdsRelays = (isHeld: IsRelayHeld | undefined): boolean => isHeld?.(UNKNOWN_RELAY) ?? false;

/**
 * Access to relays that are named only in a message. Their operators could learn who reads the message. So until the
 * reader asks for them, only relays that this page uses anyway are queried.
 */
export const waitingGuest = (
  pool: Pick<RelayPool, 'asGuest'> & Partial<Pick<RelayPool, 'relays'>>,
  isHeld: IsRelayHeld | undefined,
): RelayPool['asGuest'] => ({
  relay(address) {
    const url = normalizeRelayUrl(address);
    if (isHeld?.(address) && !(url && pool.relays?.has(url))) {
      throw new RelaySubscriptionClosedError();
    }
    return pool.asGuest.relay(address);
  },
});
