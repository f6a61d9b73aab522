// Messages that were on their way when the page was closed, or when the device went offline.
import { clockOffsetMs, nowMs, nowSeconds } from '#src/core/clock.ts';
import type { EventId, Pubkey } from '#src/core/contracts/ids.ts';
import { deliveryLock } from '#src/core/names/locks.ts';
import { ifTabLockIsFree } from '#src/core/publish/tab-locks.ts';
import { relayTimeSettled } from '#src/core/relay/relay-clock.ts';
import { isExpired } from '#src/chat/timeline/fold/disappearing/expiration.ts';
import { buildStreamRumor } from '#src/community/protocol/codec/build-stream-rumor.ts';
import {
  getOutboxEntry,
  isOutboxInFlight,
  isStillOwed,
  outboxEntriesOf,
  putOutboxEntry,
  removeOutboxEntry,
} from '../outbox/channel-outbox.ts';
import type { ChannelOutboxEntry } from '../outbox/types.ts';
import { type ChannelDelivery, resendOutboxEntry } from './channel-delivery.ts';
import { noteLateSend } from './late-sends.ts';
import { scheduleReadBack } from './read-back.ts';
import { OUTBOX_KINDS } from './send-refusals.ts';

/** 30 days. Some relays refuse for good, and nobody sees a waiting edit or deletion that could be discarded. */
const MAX_UNSEEN_SECS = 2_592_000;

/** Sends them again. */
export function recoverPendingSends(delivery: ChannelDelivery, viewer: Pubkey): void {
  for (const { rumorId } of outboxEntriesOf(viewer)) {
    // Another tab may be at it.
    void ifTabLockIsFree(deliveryLock(rumorId), () => recoverSend(delivery, rumorId));
  }
  scheduleReadBack(delivery.pool, (entry) => resendOutboxEntry(delivery, entry));
}

/** What awaits its read-back is looked for first. */
async function recoverSend(delivery: ChannelDelivery, rumorId: EventId): Promise<void> {
  // A clock that is ahead would give up what has time left.
  await relayTimeSettled();
  if (!(await isStillOwed(rumorId))) return;
  const kept = getOutboxEntry(rumorId);
  const isBusy = isOutboxInFlight(rumorId);
  if (!kept || (isBusy && kept.undatedMs !== undefined)) return;
  const entry = kept.undatedMs === undefined ? kept : dateEntry(kept, kept.undatedMs);
  if (isPast(entry)) removeOutboxEntry(entry.rumorId);
  else if (entry.verifyAt === undefined && !isBusy) {
    noteLateSend(entry.rumorId);
    await resendOutboxEntry(delivery, entry);
  }
}

const isPast = ({ createdAt, kind, tags }: ChannelOutboxEntry): boolean =>
  isExpired(tags) || (!OUTBOX_KINDS.has(kind) && createdAt < nowSeconds() - MAX_UNSEEN_SECS);

/** The page was closed before the relays' time was known. Nobody has seen the message, so it can still get its date. */
function dateEntry(entry: ChannelOutboxEntry, writtenMs: number): ChannelOutboxEntry {
  const { content, createdAt, kind, rumorId, viewer } = entry;
  const ms = Math.min(writtenMs + clockOffsetMs(), nowMs());
  const laterSecs = Math.floor(ms / 1000) - createdAt;
  const tags = entry.tags.map(([name = '', ...values]) =>
    name === 'expiration' ? [name, String(Number(values[0]) + laterSecs)] : [name, ...values],
  );
  const { created_at, id } = buildStreamRumor({ kind, content, tags, pubkey: viewer, ms });
  const dated = { ...entry, rumorId: id, tags, ms, createdAt: created_at, undatedMs: undefined };
  if (id === rumorId) return dated;
  putOutboxEntry(dated, false);
  removeOutboxEntry(rumorId);
  return dated;
}
