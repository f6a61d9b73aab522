import { utf8ToBytes } from '@noble/hashes/utils.js';
import type { Rumor } from '../contracts/events.ts';

/** A common default limit for the messages that a relay accepts. */
const RELAY_LIMIT_BYTES = 65_536;
const SIGNATURE_CHARS = 128;

/** Whether many relays refuse it. Events from the device's store have no signature. */
export const isLargeEvent = (event: Rumor, limitBytes = RELAY_LIMIT_BYTES): boolean =>
  utf8ToBytes(JSON.stringify(['EVENT', { sig: '0'.repeat(SIGNATURE_CHARS), ...event }])).length > limitBytes;
