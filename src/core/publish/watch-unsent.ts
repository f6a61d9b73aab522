import { steadyMs } from '../clock.ts';
import type { Release } from '../contracts/release.ts';
import { onRelaySocketOpen } from '../relay/relay-pool.ts';

interface Unsent {
  /** Resolves when the messages left by earlier visits are loaded. */
  readonly ready: () => Promise<void>;
  readonly isWaiting: () => boolean;
  readonly send: () => void;
}

/** Between two attempts. The pause grows while nothing can be sent, since some relays refuse permanently. */
const FIRST_PAUSE_MS = 15_000;
const LONGEST_PAUSE_MS = 240_000;
/** When the network returns, several sockets open at about the same time. */
const SOCKET_WAIT_MS = 1_000;

/** Calls `send` while something is waiting: now, at intervals, and when a relay or the network comes back. */
export function watchUnsent({ isWaiting, ready, send }: Unsent): Release {
  let isStopped = false;
  let timer: ReturnType<typeof setTimeout> | undefined;
  let dueMs = Infinity;
  let pauseMs = FIRST_PAUSE_MS;

  const tryIn = (ms: number) => {
    if (isStopped || steadyMs() + ms >= dueMs) return;
    clearTimeout(timer);
    dueMs = steadyMs() + ms;
    timer = setTimeout(() => void tryNow(), ms);
  };
  const tryNow = async () => {
    dueMs = Infinity;
    await ready();
    if (isStopped) return;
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
    isStopped = true;
    clearTimeout(timer);
    stopListening();
    globalThis.removeEventListener?.('online', onNetwork);
  };
}
