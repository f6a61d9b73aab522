// Sends signed messages to the relays of their community and updates the outbox.
import type { LoginMethod } from '#src/core/contracts/account.ts';
import type { NostrEvent } from '#src/core/contracts/events.ts';
import type { EventId, RelayUrl } from '#src/core/contracts/ids.ts';
import type { RelayPool } from '#src/core/contracts/relay.ts';
import { failOutboxEntry, getOutboxEntry, patchOutboxEntry, putOutboxEntry } from '../outbox/channel-outbox.ts';
import type { StreamKey } from '#src/community/protocol/types.ts';
import type { ChannelOutboxEntry } from '../outbox/types.ts';
import { broadcastWrap, type DeliveryTracker } from '#src/core/publish/broadcast-wrap.ts';
import { recordWrapAcks } from './read-back.ts';
import { relayCountsAsDelivered } from '#src/core/publish/relay-acks.ts';

export interface ChannelDelivery {
  readonly pool: Pick<RelayPool, 'relay'>;
  readonly method: LoginMethod;
  /**
   * Creates a new wrap for the entry's message, and signs it if necessary. Resolves to `undefined` if this device lacks
   * the keys.
   */
  readonly renewWrap: (entry: ChannelOutboxEntry) => Promise<NostrEvent | undefined>;
  /** The key of the stream to which the message was sent. */
  readonly findStreamKey: (entry: ChannelOutboxEntry) => Promise<StreamKey | undefined>;
}

type WrappedEntry = ChannelOutboxEntry & { readonly wrap: NostrEvent };

/** Sends the wrap first, and then updates the outbox synchronously. */
export function sendOutboxEntry(delivery: ChannelDelivery, entry: Omit<WrappedEntry, 'updatedAt'>): void {
  const { relays, rumorId, wrap } = entry;
  const tracker = createDeliveryTracker(delivery, rumorId, wrap.id);
  const message = { feature: 'channel', place: entry.communityIdHex, rumorId } as const;
  void broadcastWrap(delivery.pool, relays, wrap, delivery.method, tracker.onStatus, { ...tracker, message });
  putOutboxEntry(entry);
}

/**
 * Sends an entry again in a new wrap. Members only request wraps from the last minutes, and would miss one created
 * before the device went offline.
 */
export async function resendOutboxEntry(delivery: ChannelDelivery, entry: ChannelOutboxEntry): Promise<void> {
  // Doesn't prompt the user for a signature at an unexpected time. Only keys on this device sign without a prompt.
  if (!entry.wrap && delivery.method !== 'nsec') return failOutboxEntry(entry.rumorId);
  putOutboxEntry(entry);
  const wrap = (await delivery.renewWrap(entry).catch(() => undefined)) ?? entry.wrap;
  if (!wrap) return failOutboxEntry(entry.rumorId);
  // It may have been received from a relay or discarded in the meantime.
  if (getOutboxEntry(entry.rumorId)) sendOutboxEntry(delivery, { ...entry, wrap });
}

/** Ignores answers for an earlier wrap of the same message. */
function createDeliveryTracker(delivery: ChannelDelivery, rumorId: EventId, wrapId: string): DeliveryTracker {
  const accepted: RelayUrl[] = [];
  const entry = () => {
    const current = getOutboxEntry(rumorId);
    return current?.wrap?.id === wrapId ? current : undefined;
  };
  const resend = (missing: ChannelOutboxEntry) => void resendOutboxEntry(delivery, missing);
  const noteAcks = (relays: readonly RelayUrl[]) => recordWrapAcks(delivery.pool, rumorId, relays, resend);
  return {
    countsAsDelivered: relayCountsAsDelivered,
    onAccept(relay) {
      accepted.push(relay);
      if (entry()?.verifyAt !== undefined) noteAcks([relay]);
    },
    onStatus(status) {
      if (!entry()) return;
      if (status === 'failed') failOutboxEntry(rumorId);
      else patchOutboxEntry(rumorId, { state: 'verifying' });
      if (accepted.length > 0) noteAcks(accepted);
    },
  };
}
