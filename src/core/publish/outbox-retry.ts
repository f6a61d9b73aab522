import { lazyModule } from '#src/core/waves.ts';
import { every } from '../clock.ts';
import type { RelayPool } from '../contracts/relay.ts';
import type { Release } from '../contracts/release.ts';
import { OUTBOX_KEY_PREFIX } from '../names/kv-prefixes.ts';
import { getLocalDb } from '../store/local-db.ts';

const loadOutbox = lazyModule('page', () => import('./send-outbox.ts'));

const PASS_MS = 60_000;

/**
 * Sends the events in the outbox: now, every minute, when the device comes online and when the window gets the focus.
 * `timeoutMs` is how long a relay may take to accept an event.
 */
export function startOutboxRetry(nostr: RelayPool, timeoutMs: number): Release {
  const end = new AbortController();
  let isSending = false;

  const sendDue = async () => {
    if (isSending || globalThis.navigator?.onLine === false) return;
    isSending = true;
    try {
      const isEmpty = (await getLocalDb().kv.list({ prefix: OUTBOX_KEY_PREFIX }, { limit: 1 })).length === 0;
      if (!isEmpty) await (await loadOutbox()).sendOutbox(nostr, timeoutMs, end.signal);
    } catch (error) {
      console.error('The outbox could not be sent:', error);
    } finally {
      isSending = false;
    }
  };
  const trigger = () => void sendDue();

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
