import { registerExitReset } from '#src/core/exit-resets.ts';
import { syncLog } from '#src/core/debug/sync-log.ts';
import { Nip46Transport } from './nip46-transport.ts';

/** By signer and set of relays. */
const transports = new Map<string, Nip46Transport>();

/** All users of one remote signer share its connections. */
export function getBunkerTransport(bunkerPubkey: string, relays: readonly string[]): Nip46Transport {
  const key = `${bunkerPubkey}|${relays.toSorted().join(',')}`;
  let transport = transports.get(key);
  if (!transport) {
    registerExitReset('remote signers', closeBunkerTransports);
    const signer = bunkerPubkey.slice(0, 8);
    syncLog('nip46', `creating dedicated transport for bunker ${signer} (${relays.length} relay(s))`);
    transports.set(key, (transport = new Nip46Transport(relays)));
  }
  return transport;
}

export function closeBunkerTransports(): void {
  for (const transport of transports.values()) transport.close();
  transports.clear();
}
