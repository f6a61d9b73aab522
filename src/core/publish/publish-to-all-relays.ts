import type { NostrEvent } from '../contracts/events.ts';
import type { RelayPool } from '../contracts/relay.ts';
import { oweToRelays } from './owe-to-relays.ts';

const RELAY_TIMEOUT_MS = 8_000;

/**
 * Resolves when the first relay has accepted the event; the others get it later if necessary. Rejects with `message`
 * when none accepts it. For replaceable events, use `publishToEachRelay`.
 */
export async function publishToAllRelays(
  pool: Pick<RelayPool, 'relay'>,
  relays: readonly string[],
  event: NostrEvent,
  message: string,
): Promise<void> {
  const signal = AbortSignal.timeout(RELAY_TIMEOUT_MS);
  const answers = relays.map(async (url) => pool.relay(url).event(event, { signal }));
  try {
    await Promise.any(answers);
  } catch (cause) {
    throw new Error(message, { cause });
  }
  oweToRelays(event, relays, answers);
}
