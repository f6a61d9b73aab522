import type { NostrEvent } from '../contracts/events.ts';
import type { RelayPool } from '../contracts/relay.ts';

const RELAY_TIMEOUT_MS = 8_000;

/**
 * Resolves when the first relay has accepted the event, to the answers of all relays. Rejects with `message` when none
 * accepts it.
 */
export async function publishToAnyRelay(
  pool: Pick<RelayPool, 'relay'>,
  relays: readonly string[],
  event: NostrEvent,
  message: string,
): Promise<readonly Promise<void>[]> {
  const signal = AbortSignal.timeout(RELAY_TIMEOUT_MS);
  const answers = relays.map(async (url) => pool.relay(url).event(event, { signal }));
  try {
    await Promise.any(answers);
  } catch (cause) {
    throw new Error(message, { cause });
  }
  return answers;
}
