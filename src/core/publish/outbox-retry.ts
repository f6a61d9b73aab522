import { lazyModule } from '#src/core/waves.ts';
import { every } from '../clock.ts';
import { getActivePubkey, subscribeActivePubkey } from '../config/active-account.ts';
import type { Pubkey } from '../contracts/ids.ts';
import type { RelayPool } from '../contracts/relay.ts';
import type { Release } from '../contracts/release.ts';
import { OUTBOX_KEY_PREFIX, owedEventsPrefix } from '../names/kv-prefixes.ts';
import { getLocalDb } from '../store/local-db.ts';
import { onWireSpecChange } from '../wire/wire-inputs.ts';
import { onDeletionCheckAdded } from './deletion-checks.ts';
import type { ReportRefused } from './send-outbox.ts';

const loadOutbox = lazyModule('page', () => import('./send-outbox.ts'));
const loadOwedEvents = lazyModule('page', () => import('./send-owed-events.ts'));

const PASS_MS = 60_000;

/**
 * Sends the events in the outbox, and those that some relays lack: now, every minute, when the device comes online and
 * when the window gets the focus. `timeoutMs` is how long a relay may take to accept an event; `accounts` are those of
 * the device.
 */
export function startOutboxRetry(
  nostr: RelayPool,
  timeoutMs: number,
  report?: ReportRefused,
  accounts: readonly Pubkey[] = [],
): Release {
  const end = new AbortController();
  // Neither waits for the other.
  const jobs = [
    passOver(
      () => OUTBOX_KEY_PREFIX,
      async () => (await loadOutbox()).sendOutbox(nostr, timeoutMs, end.signal, report, accounts),
    ),
    passOver(
      () => owedEventsPrefix(getActivePubkey() ?? ''),
      async () => {
        const { sendOwedEvents } = await loadOwedEvents();
        // Not awaited, because a relay may take long to answer.
        sendOwedEvents(nostr, timeoutMs, end.signal).catch(reportFailure);
      },
    ),
  ];
  const trigger = () => {
    if (globalThis.navigator?.onLine !== false) for (const sendDue of jobs) void sendDue();
  };

  globalThis.addEventListener?.('online', trigger);
  globalThis.addEventListener?.('focus', trigger);
  // At the start of a page, it isn't known yet which relays are in use and which messages were deleted.
  const releases = [every(PASS_MS, trigger), onWireSpecChange(trigger), onDeletionCheckAdded(trigger)];
  // Until the page reloads for the next account, its sockets are still logged in as this one.
  releases.push(subscribeActivePubkey(() => end.abort()));
  trigger();
  return () => {
    end.abort();
    for (const release of releases) release();
    globalThis.removeEventListener?.('online', trigger);
    globalThis.removeEventListener?.('focus', trigger);
  };
}

/** Calls `send` if the device has such entries. If the previous call is still running, it is repeated afterwards. */
function passOver(prefix: () => string, send: () => Promise<void>): () => Promise<void> {
  let isSending = false;
  let isWanted = false;
  return async () => {
    isWanted = true;
    if (isSending) return;
    isSending = true;
    while (isWanted) {
      isWanted = false;
      try {
        if ((await getLocalDb().kv.list({ prefix: prefix() }, { limit: 1 })).length > 0) await send();
      } catch (error) {
        reportFailure(error);
      }
    }
    isSending = false;
  };
}

const reportFailure = (error: unknown): void => console.error('The outbox could not be sent:', error);
