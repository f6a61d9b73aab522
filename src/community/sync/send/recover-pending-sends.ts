// Messages that were on their way when the page was closed, or when the device went offline.
import { clockOffsetMs, deviceSeconds, nowMs } from '#src/core/clock.ts';
import type { EventId, Pubkey } from '#src/core/contracts/ids.ts';
import { deliveryLock } from '#src/core/names/locks.ts';
import { ifTabLockIsFree } from '#src/core/publish/tab-locks.ts';
import { relayTimeSettled } from '#src/core/relay/relay-clock.ts';
import { isExpired } from '#src/chat/timeline/fold/disappearing/expiration.ts';
import { buildStreamRumor } from '#src/community/protocol/codec/build-stream-rumor.ts';
import {
  getOutboxEntry,
  isOutboxInFlight,
  outboxEntriesOf,
  putOutboxEntry,
  removeOutboxEntry,
} from '../outbox/channel-outbox.ts';
import type { ChannelOutboxEntry } from '../outbox/types.ts';
import { type ChannelDelivery, resendOutboxEntry } from './channel-delivery.ts';
import { scheduleReadBack } from './read-back.ts';
import { OUTBOX_KINDS } from './send-refusals.ts';

/** 30 days. Some relays refuse for good, and nobody sees a waiting edit or deletion that could be discarded. */
const MAX_UNSEEN_SECS = 2_592_000;

/** Sends them again. */
export function recoverPendingSends(delivery: ChannelDelivery, viewer: Pubkey): void {
  for (const { createdAt, kind, rumorId, tags } of outboxEntriesOf(viewer)) {
    const isHopeless = !OUTBOX_KINDS.has(kind) && createdAt < deviceSeconds() - MAX_UNSEEN_SECS;
    if (isHopeless || isExpired(tags)) removeOutboxEntry(rumorId);
    // Another tab may be at it.
    else void ifTabLockIsFree(deliveryLock(rumorId), () => recoverSend(delivery, rumorId));
  }
  scheduleReadBack(delivery.pool, (entry) => resendOutboxEntry(delivery, entry));
}

/** What awaits its read-back is looked for first. */
async function recoverSend(delivery: ChannelDelivery, rumorId: EventId): Promise<void> {
  await relayTimeSettled();
  const entry = getOutboxEntry(rumorId);
  if (!entry || entry.verifyAt !== undefined || isOutboxInFlight(rumorId)) return;
  await resendOutboxEntry(delivery, entry.undatedMs === undefined ? entry : dateEntry(entry, entry.undatedMs));
}

/** The page was closed before the relays' time was known. Nobody has seen the message, so it can still get its date. */
function dateEntry(entry: ChannelOutboxEntry, writtenMs: number): ChannelOutboxEntry {
  const { content, kind, rumorId, tags, viewer } = entry;
  const ms = Math.min(writtenMs + clockOffsetMs(), nowMs());
  const { created_at, id } = buildStreamRumor({ kind, content, tags, pubkey: viewer, ms });
  const dated = { ...entry, rumorId: id, ms, createdAt: created_at, undatedMs: undefined };
  if (id === rumorId) return dated;
  putOutboxEntry(dated, false);
  removeOutboxEntry(rumorId);
  return dated;
}
