import { normalizeRelayUrl } from '../config/relay-url.ts';
import { RelaySubscriptionClosedError } from '../contracts/errors.ts';
import type { RelayPool } from '../contracts/relay.ts';

/** Whether a call to this relay waits until the reader asks for it. */
export type IsRelayHeld = (url: string) => boolean;

/** Any relay that nobody knows. */
const UNKNOWN_RELAY = 'wss://relay.invalid';

/** Some calls may wait here: asked for, they can find more. */
export const holdsRelays = (isHeld: IsRelayHeld | undefined): boolean => isHeld?.(UNKNOWN_RELAY) ?? false;

/**
 * The way to relays that only a message names. Whoever runs one would learn who reads the message, so it is called by
 * itself only when this page uses it anyway.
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
