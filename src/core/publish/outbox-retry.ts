import { lazyModule } from '#src/core/waves.ts';
import { every } from '../clock.ts';
import { getActivePubkey } from '../config/active-account.ts';
import type { RelayPool } from '../contracts/relay.ts';
import type { Release } from '../contracts/release.ts';
import { OUTBOX_KEY_PREFIX, owedEventsPrefix } from '../names/kv-prefixes.ts';
import { getLocalDb } from '../store/local-db.ts';
import type { ReportRefused } from './send-outbox.ts';

const loadOutbox = lazyModule('page', () => import('./send-outbox.ts'));
const loadOwedEvents = lazyModule('page', () => import('./send-owed-events.ts'));

const PASS_MS = 60_000;

/**
 * Sends the events in the outbox, and those that some relays lack: now, every minute, when the device comes online and
 * when the window gets the focus. `timeoutMs` is how long a relay may take to accept an event.
 */
export function startOutboxRetry(nostr: RelayPool, timeoutMs: number, report?: ReportRefused): Release {
  const end = new AbortController();
  // Neither waits for the other.
  const jobs = [
    passOver(
      () => OUTBOX_KEY_PREFIX,
      async () => (await loadOutbox()).sendOutbox(nostr, timeoutMs, end.signal, report),
    ),
    passOver(
      () => owedEventsPrefix(getActivePubkey() ?? ''),
      async () => (await loadOwedEvents()).sendOwedEvents(nostr, timeoutMs, end.signal),
    ),
  ];
  const trigger = () => {
    if (globalThis.navigator?.onLine !== false) for (const sendDue of jobs) void sendDue();
  };

  globalThis.addEventListener?.('online', trigger);
  globalThis.addEventListener?.('focus', trigger);
  const stopTimer = every(PASS_MS, trigger);
  trigger();
  return () => {
    end.abort();
    stopTimer();
    globalThis.removeEventListener?.('online', trigger);
    globalThis.removeEventListener?.('focus', trigger);
  };
}

/** Calls `send` if the device has such entries, unless the previous call is still running. */
function passOver(prefix: () => string, send: () => Promise<void>): () => Promise<void> {
  let isSending = false;
  return async () => {
    if (isSending) return;
    isSending = true;
    try {
      if ((await getLocalDb().kv.list({ prefix: prefix() }, { limit: 1 })).length > 0) await send();
    } catch (error) {
      console.error('The outbox could not be sent:', error);
    } finally {
      isSending = false;
    }
  };
}
