// Messages that were on their way when the page was closed, or when the device went offline.
import { nowSeconds } from '#src/core/clock.ts';
import type { EventId, Pubkey } from '#src/core/contracts/ids.ts';
import { relayTimeSettled } from '#src/core/relay/relay-clock.ts';
import { registerStreamAuthKeys } from '#src/core/relay/stream-auth.ts';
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
import { noteLateSend } from './late-sends.ts';
import { nextSendMs } from './next-send-ms.ts';
import { scheduleReadBack } from './read-back.ts';
import { OUTBOX_KINDS } from './send-refusals.ts';

/** 30 days. Some relays refuse for good, and nobody sees a waiting edit or deletion that could be discarded. */
const MAX_UNSEEN_SECS = 2_592_000;

/** Sends those again that no tab is sending. */
export function recoverPendingSends(delivery: ChannelDelivery, viewer: Pubkey): void {
  for (const { rumorId } of outboxEntriesOf(viewer)) {
    void channelDeliveries.ifFree(rumorId, () => recoverSend(delivery, rumorId));
  }
}

/** The tab that was sending it has let it go. What has failed waits for its next try; anything else was left undone. */
export async function goOnWithSend(delivery: ChannelDelivery, rumorId: EventId): Promise<void> {
  const entry = await latestOutboxEntry(rumorId);
  if (entry && entry.state !== 'failed') await recoverSend(delivery, rumorId);
}

/** Whoever calls has the message to itself. */
async function recoverSend(delivery: ChannelDelivery, rumorId: EventId): Promise<void> {
  // A clock that is ahead would give up what has time left.
  await relayTimeSettled();
  const kept = await latestOutboxEntry(rumorId);
  if (!kept) return;
  const entry = kept.isUndated ? dateEntry(kept) : kept;
  if (isPast(entry)) return removeOutboxEntry(entry.rumorId);
  if (entry.verifyAt === undefined) {
    noteLateSend(entry.rumorId);
    return resendOutboxEntry(delivery, entry);
  }
  // It is looked for first. Its stream may have been retired since, and relays show it to nobody who hasn't logged in.
  channelDeliveries.begin(entry.rumorId);
  const key = await delivery.findStreamKey(entry).catch(() => undefined);
  if (key) registerStreamAuthKeys([key], entry.relays);
  scheduleReadBack(delivery.pool, (missing) => resendOutboxEntry(delivery, missing));
}

const isPast = ({ createdAt, kind, tags }: ChannelOutboxEntry): boolean =>
  isExpired(tags, nowSeconds()) || (!OUTBOX_KINDS.has(kind) && createdAt < nowSeconds() - MAX_UNSEEN_SECS);

/**
 * The page was closed before the relays' time was known. Nobody has seen the message, so it can still get its date: that of
 * now, since somebody may have set the device's clock in between.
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
