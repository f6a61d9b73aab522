import { sleep, steadyMs } from '#src/core/clock.ts';
import type { NostrFilter } from '#src/core/contracts/events.ts';
import type { RelayUrl } from '#src/core/contracts/ids.ts';
import type { RelayMessage, RelayPool } from '#src/core/contracts/relay.ts';
import type { Release } from '#src/core/contracts/release.ts';

const FIRST_PAUSE_MS = 1_000;
const LONGEST_PAUSE_MS = 60_000;

export interface Listening {
  /** Called for each new request. */
  readonly filters: () => readonly NostrFilter[];
  readonly onMessage: (message: RelayMessage) => void;
  /**
   * Called when the relay has closed the request or can't be reached. The request is repeated after increasing pauses.
   */
  readonly onLost?: (error: unknown) => void;
  /** Whether received events are stored on the device. */
  readonly isKept?: boolean;
  /** How long the relay may take to send its stored events. Not every relay reports when it is done. */
  readonly timeoutMs?: number;
}

/** Subscribes to events of a relay until released. */
export function listenToRelay(
  nostr: Pick<RelayPool, 'relay'>,
  relayUrl: RelayUrl,
  { filters, isKept = false, onLost, onMessage, timeoutMs }: Listening,
): Release {
  const end = new AbortController();
  const { signal } = end;
  const listen = async () => {
    for (let pauseMs = FIRST_PAUSE_MS; !signal.aborted; pauseMs = Math.min(pauseMs * 2, LONGEST_PAUSE_MS)) {
      const startMs = steadyMs();
      let failure: unknown;
      try {
        const options = { signal, isLasting: true, cache: isKept, timeoutMs };
        for await (const message of nostr.relay(relayUrl).req(filters(), options)) {
          if (signal.aborted) return;
          onMessage(message);
        }
      } catch (error) {
        failure = error;
      }
      if (signal.aborted) return;
      onLost?.(failure);
      if (steadyMs() - startMs > LONGEST_PAUSE_MS) pauseMs = FIRST_PAUSE_MS;
      await sleep(pauseMs, signal);
    }
  };
  void listen();
  return () => end.abort();
}
