// Many relays accept only so many events per minute. Here, senders of thousands of events wait for such a relay, and
// refused events are sent again.
import { sleep, steadyMs } from '../clock.ts';
import type { NostrEvent } from '../contracts/events.ts';
import type { RelayPool } from '../contracts/relay.ts';
import { registerExitReset } from '../exit-resets.ts';
import { refusalKind } from '../relay/relay-rejection-text.ts';

interface PaceOptions {
  /** How long the relay may take to answer. */
  readonly timeoutMs: number;
  /** The user waits for this event: it is sent before all others, and given up sooner. */
  readonly isUrgent?: boolean;
}

interface Waiting {
  readonly send: () => Promise<void>;
  readonly isUrgent: boolean;
  readonly sinceMs: number;
  readonly accept: () => void;
  readonly reject: (reason: unknown) => void;
}

const FIRST_PAUSE_MS = 1_000;
const LONGEST_PAUSE_MS = 4_000;
/** A relay that accepts nothing for this long is given up. */
const PATIENCE_MS = 300_000;
const URGENT_PATIENCE_MS = 60_000;

/** By relay, while it limits the rate. */
const queues = new Map<string, Waiting[]>();
let account = new AbortController();

/**
 * Resolves when the relay has accepted the event, however long that takes. Rejects with the relay's reason when it
 * refuses.
 */
export async function sendAtPace(
  pool: Pick<RelayPool, 'relay'>,
  relay: string,
  event: NostrEvent,
  { isUrgent = false, timeoutMs }: PaceOptions,
): Promise<void> {
  const send = async () => pool.relay(relay).event(event, { signal: AbortSignal.timeout(timeoutMs) });
  if (!queues.has(relay)) {
    try {
      return await send();
    } catch (error) {
      if (!isTooFast(error)) throw error;
    }
  }
  return new Promise((accept, reject) => {
    const waiting = { send, isUrgent, sinceMs: steadyMs(), accept, reject };
    const queue = queues.get(relay);
    if (queue) queue.push(waiting);
    else void sendOneByOne(relay, [waiting]);
  });
}

async function sendOneByOne(relay: string, queue: Waiting[]): Promise<void> {
  registerExitReset('paced sending', () => {
    account.abort(new Error('The account has left'));
    account = new AbortController();
  });
  const exit = account.signal;
  queues.set(relay, queue);
  let takenMs = steadyMs();
  let pauseMs = FIRST_PAUSE_MS;
  while (queue.length > 0) {
    if (pauseMs > 0) await sleep(pauseMs, exit);
    const next = queue.find(({ isUrgent }) => isUrgent) ?? queue[0]!;
    try {
      exit.throwIfAborted();
      await next.send();
      takenMs = steadyMs();
      pauseMs = 0;
      next.accept();
    } catch (error) {
      const isPatient = next.isUrgent
        ? steadyMs() - next.sinceMs < URGENT_PATIENCE_MS
        : steadyMs() - takenMs < PATIENCE_MS;
      if (isTooFast(error) && isPatient) {
        pauseMs = Math.min(LONGEST_PAUSE_MS, Math.max(FIRST_PAUSE_MS, 2 * pauseMs));
        continue;
      }
      next.reject(error);
    }
    queue.splice(queue.indexOf(next), 1);
  }
  queues.delete(relay);
}

const isTooFast = (error: unknown): boolean => refusalKind(error) === 'busy';
