import { utf8ToBytes } from '@noble/hashes/utils.js';
import type { Rumor } from '../contracts/events.ts';
import { editionAddress } from '../relay/newest-editions.ts';

/** A common default limit for the messages that a relay accepts. */
const RELAY_LIMIT_BYTES = 65_536;
const SIGNATURE_CHARS = 128;

/** Whether many relays refuse it. Events from the device's store have no signature. */
export const isLargeEvent = (event: Rumor, limitBytes = RELAY_LIMIT_BYTES): boolean =>
  utf8ToBytes(JSON.stringify(['EVENT', { sig: '0'.repeat(SIGNATURE_CHARS), ...event }])).length > limitBytes;

/**
 * Whether this is an edition that older versions have stored on the device, although relays refused it. They still have
 * another one then. If they have none, the device's edition may be the only copy.
 */
export function wasRefused(stored: Rumor, onRelays: readonly Rumor[]): boolean {
  const address = editionAddress(stored);
  const editions = onRelays.filter((event) => editionAddress(event) === address);
  return editions.length > 0 && editions.every(({ id }) => id !== stored.id) && isLargeEvent(stored);
}
