import { steadyMs, sleep } from '#src/core/clock.ts';
import { isStreamSocketClosed, streamAuthSettled } from '#src/core/relay/stream-auth.ts';
import type { StreamKey } from '#src/community/protocol/types.ts';

const MAX_WAIT_MS = 8_000;
const POLL_MS = 50;

/**
 * Waits until a relay has answered the logins with these stream keys, up to a limit. Resolves to `false` if it hasn't.
 */
export async function waitForStreamAuth(
  relay: string,
  getStreamKeys: () => readonly Pick<StreamKey, 'pk'>[],
): Promise<boolean> {
  const endMs = steadyMs() + MAX_WAIT_MS;
  for (;;) {
    const pubkeys = getStreamKeys().map(({ pk }) => pk);
    if (isStreamSocketClosed(relay) || streamAuthSettled(relay, pubkeys)) return true;
    if (steadyMs() >= endMs) return false;
    await sleep(POLL_MS);
  }
}
