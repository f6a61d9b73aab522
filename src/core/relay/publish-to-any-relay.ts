import type { NostrEvent } from '../contracts/events.ts';
import type { RelayPool } from '../contracts/relay.ts';

const RELAY_TIMEOUT_MS = 8_000;

/** For events that need to reach only one relay. Rejects with `message` when none of them accepts it. */
export async function publishToAnyRelay(
  pool: Pick<RelayPool, 'relay'>,
  relays: readonly string[],
  event: NostrEvent,
  message: string,
): Promise<void> {
  const signal = AbortSignal.timeout(RELAY_TIMEOUT_MS);
  try {
    await Promise.any(relays.map(async (url) => pool.relay(url).event(event, { signal })));
  } catch (cause) {
    throw new Error(message, { cause });
  }
}
