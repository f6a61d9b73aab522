// Verifies that accepted messages are really stored: after some seconds, relays are queried for them, and messages that
// none of them has are sent again.
import { deviceMs } from '#src/core/clock.ts';
import type { EventId, RelayUrl } from '#src/core/contracts/ids.ts';
import type { RelayPool } from '#src/core/contracts/relay.ts';
import { registerExitReset } from '#src/core/exit-resets.ts';
import { lazyModule } from '#src/core/waves.ts';
import { entriesAwaitingReadBack, getOutboxEntry, patchOutboxEntry } from '../outbox/channel-outbox.ts';
import type { ChannelOutboxEntry } from '../outbox/types.ts';

type Pool = Pick<RelayPool, 'relay'>;
export type Resend = (entry: ChannelOutboxEntry) => unknown;

export const READ_BACK_DELAY_MS = 10_000;

const loadQueries = lazyModule('page', () => import('./find-stored-wraps.ts'));

/** The latest pool and function for sending again. */
let means: { readonly pool: Pool; readonly resend: Resend } | undefined;
let timer: ReturnType<typeof setTimeout> | undefined;
let isRunning = false;

/** Records which relays accepted a message, and schedules a check. */
export function recordWrapAcks(pool: Pool, rumorId: EventId, relays: readonly RelayUrl[], resend: Resend): void {
  const entry = getOutboxEntry(rumorId);
  if (!entry?.wrap) return;
  const acked = [...new Set([...(entry.acked ?? []), ...relays])];
  patchOutboxEntry(rumorId, { verifyAt: entry.verifyAt ?? deviceMs() + READ_BACK_DELAY_MS, acked });
  scheduleReadBack(pool, resend);
}

/** Checks all unconfirmed messages, each when it is due. */
export function scheduleReadBack(pool: Pool, resend: Resend): void {
  registerExitReset('read-back', stopReadBack);
  means = { pool, resend };
  if (timer !== undefined || isRunning) return;
  const waits = entriesAwaitingReadBack().map((entry) => (isDue(entry) ? 0 : (entry.verifyAt ?? 0) - deviceMs()));
  if (waits.length > 0) timer = setTimeout(() => void runReadBack(), Math.min(...waits));
}

function stopReadBack(): void {
  clearTimeout(timer);
  timer = undefined;
  means = undefined;
}

/** If it is further in the future, the device's clock has been set back. */
const isDue = ({ verifyAt = 0 }: ChannelOutboxEntry): boolean =>
  verifyAt <= deviceMs() || verifyAt > deviceMs() + READ_BACK_DELAY_MS;

async function runReadBack(): Promise<void> {
  timer = undefined;
  isRunning = true;
  const due = entriesAwaitingReadBack().filter(isDue);
  try {
    const { readBack } = await loadQueries();
    if (means) await readBack(means.pool, due, (entry) => means?.resend(entry));
  } catch {
    // The code couldn't be loaded.
    for (const { rumorId } of due) patchOutboxEntry(rumorId, { verifyAt: deviceMs() + READ_BACK_DELAY_MS });
  } finally {
    isRunning = false;
    if (means) scheduleReadBack(means.pool, means.resend);
  }
}
