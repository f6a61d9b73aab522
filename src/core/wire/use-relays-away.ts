import { useSyncExternalStore } from 'react';
import { every } from '../clock.ts';
import type { RelayUrl } from '../contracts/ids.ts';
import { isRelayAway } from '../relay/relay-cooldown.ts';
import { getWireSpec } from './wire-inputs.ts';

const CHECK_MS = 1_000;
const watchRelays = (onChange: () => void) => every(CHECK_MS, onChange);

/**
 * Whether none of these relays can be reached; by default, of all that the live subscription uses. Lists may then only be
 * empty because nothing could be loaded.
 */
export function useRelaysAway(relays?: readonly RelayUrl[]): boolean {
  return useSyncExternalStore(watchRelays, () => {
    const used = relays ?? getWireSpec().subs.map(({ relay }) => relay);
    return used.length > 0 && used.every(isRelayAway);
  });
}
