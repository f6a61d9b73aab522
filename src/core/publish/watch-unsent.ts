import { steadyMs } from '../clock.ts';
import type { Release } from '../contracts/release.ts';
import { onRelaySocketOpen } from '../relay/relay-pool.ts';

interface Unsent {
  /** Resolves when what earlier pages have left is known. */
  readonly ready: () => Promise<void>;
  readonly isWaiting: () => boolean;
  readonly send: () => void;
}

/** Between two tries. The pause grows while nothing gets out: some relays refuse for good. */
const FIRST_PAUSE_MS = 15_000;
const LONGEST_PAUSE_MS = 240_000;
/** Several sockets open at once when a network comes back. */
const SOCKET_WAIT_MS = 1_000;

/** Sends what is still waiting: now, now and then, and whenever a relay or the network is back. */
export function watchUnsent({ isWaiting, ready, send }: Unsent): Release {
  let isOver = false;
  let timer: ReturnType<typeof setTimeout> | undefined;
  let dueMs = Infinity;
  let pauseMs = FIRST_PAUSE_MS;

  const tryIn = (ms: number) => {
    if (isOver || steadyMs() + ms >= dueMs) return;
    clearTimeout(timer);
    dueMs = steadyMs() + ms;
    timer = setTimeout(() => void tryNow(), ms);
  };
  const tryNow = async () => {
    dueMs = Infinity;
    await ready();
    if (isOver) return;
    const wasWaiting = isWaiting();
    if (wasWaiting) send();
    tryIn(pauseMs);
    pauseMs = wasWaiting ? Math.min(pauseMs * 2, LONGEST_PAUSE_MS) : FIRST_PAUSE_MS;
  };
  const onNetwork = () => {
    pauseMs = FIRST_PAUSE_MS;
    tryIn(0);
  };
  const stopListening = onRelaySocketOpen(() => tryIn(SOCKET_WAIT_MS));
  globalThis.addEventListener?.('online', onNetwork);
  void tryNow();
  return () => {
    isOver = true;
    clearTimeout(timer);
    stopListening();
    globalThis.removeEventListener?.('online', onNetwork);
  };
}
