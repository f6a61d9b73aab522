// Resumes sending messages that were interrupted because the page closed or the device went offline.
import { isClockMeasured, nowSeconds } from '#src/core/clock.ts';
import type { EventId, Pubkey } from '#src/core/contracts/ids.ts';
import { relayTimeSettled } from '#src/core/relay/relay-clock.ts';
import { registerStreamAuthKeys } from '#src/core/relay/stream-auth.ts';
import { DELETION_KIND } from '#src/core/nostr/kinds.ts';
import { isExpired } from '#src/chat/timeline/fold/disappearing/expiration.ts';
import { buildStreamRumor } from '#src/community/protocol/codec/build-stream-rumor.ts';
import {
  channelDeliveries,
  latestOutboxEntry,
  outboxEntriesOf,
  putOutboxEntry,
  removeOutboxEntry,
} from '../outbox/channel-outbox.ts';
import type { ChannelOutboxEntry } from '../outbox/types.ts';
import { type ChannelDelivery, resendOutboxEntry } from './channel-delivery.ts';
import { askForDeletion } from './delete-channel-message.ts';
import { noteLateSend } from './late-sends.ts';
import { nextSendMs } from './next-send-ms.ts';
import { scheduleReadBack } from './read-back.ts';
import { OUTBOX_KINDS } from './send-refusals.ts';

/**
 * 30 days. Some relays reject messages permanently, and pending edits and deletions aren't visible, so the user can't
 * discard them.
 */
const MAX_UNSEEN_SECS = 2_592_000;

/** Sends all messages again that no tab is currently sending. */
export function recoverPendingSends(delivery: ChannelDelivery, viewer: Pubkey): void {
  for (const { rumorId } of outboxEntriesOf(viewer)) {
    void channelDeliveries.ifFree(rumorId, () => recoverSend(delivery, rumorId));
  }
}

/** Takes over a message from a closed tab. Failed ones wait for their next attempt. */
export async function goOnWithSend(delivery: ChannelDelivery, rumorId: EventId): Promise<void> {
  const entry = await latestOutboxEntry(rumorId);
  if (entry && entry.state !== 'failed') await recoverSend(delivery, rumorId);
}

/** The caller must hold the message's lock. */
async function recoverSend(delivery: ChannelDelivery, rumorId: EventId): Promise<void> {
  // With a wrong clock, messages could be treated as expired.
  await relayTimeSettled();
  const kept = await latestOutboxEntry(rumorId);
  if (!kept) return;
  const entry = kept.isUndated ? dateEntry(kept) : kept;
  if (isPast(entry)) return removeOutboxEntry(entry.rumorId);
  if (entry.verifyAt === undefined) {
    noteLateSend(entry.rumorId);
    // Other unsigned entries have a retry button.
    const isAskedAgain = entry.kind === DELETION_KIND && !entry.wrap && delivery.method !== 'nsec';
    return (isAskedAgain ? askForDeletion : resendOutboxEntry)(delivery, entry);
  }
  // Checks relays for it first. Its stream may have been retired since, so the login has to be registered again.
  channelDeliveries.begin(entry.rumorId);
  const key = await delivery.findStreamKey(entry).catch(() => undefined);
  if (key) registerStreamAuthKeys([key], entry.relays);
  scheduleReadBack(delivery.pool, (missing) => resendOutboxEntry(delivery, missing));
}

/** With a wrong clock, it may still be valid. */
const isPast = ({ createdAt, kind, tags }: ChannelOutboxEntry): boolean =>
  isClockMeasured() &&
  (isExpired(tags, nowSeconds()) || (!OUTBOX_KINDS.has(kind) && createdAt < nowSeconds() - MAX_UNSEEN_SECS));

/**
 * Dates a message whose page was closed before relay time was known. No one has received it yet, so the current time is
 * used, because the device's clock may have been changed in between.
 */
function dateEntry(entry: ChannelOutboxEntry): ChannelOutboxEntry {
  const { content, createdAt, kind, rumorId, viewer } = entry;
  const ms = nextSendMs();
  const laterSecs = Math.floor(ms / 1000) - createdAt;
  const tags = entry.tags.map(([name = '', ...values]) =>
    name === 'expiration' ? [name, String(Number(values[0]) + laterSecs)] : [name, ...values],
  );
  const { created_at, id } = buildStreamRumor({ kind, content, tags, pubkey: viewer, ms });
  const dated = { ...entry, rumorId: id, tags, ms, createdAt: created_at, isUndated: undefined };
  if (id === rumorId) return dated;
  putOutboxEntry(dated, false);
  removeOutboxEntry(rumorId);
  return dated;
}
