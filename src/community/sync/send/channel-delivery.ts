// How a signed message gets to the relays of its community, and how the outbox hears of it.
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
  /** The entry's message in a new wrap, signed if it wasn't; nothing when this device lacks the keys. */
  readonly renewWrap: (entry: ChannelOutboxEntry) => Promise<NostrEvent | undefined>;
  /** Of the stream on which it went out. */
  readonly findStreamKey: (entry: ChannelOutboxEntry) => Promise<StreamKey | undefined>;
}

type WrappedEntry = ChannelOutboxEntry & { readonly wrap: NostrEvent };

/** The wrap leaves first; the outbox notes it in the same moment. */
export function sendOutboxEntry(delivery: ChannelDelivery, entry: Omit<WrappedEntry, 'updatedAt'>): void {
  const { relays, rumorId, wrap } = entry;
  const tracker = createDeliveryTracker(delivery, rumorId, wrap.id);
  void broadcastWrap(delivery.pool, relays, wrap, delivery.method, tracker.onStatus, tracker);
  putOutboxEntry(entry);
}

/**
 * Sends an entry once more. Its wrap is made anew: members ask only for what is dated within the last minutes, and would
 * miss one that was made before the device went offline.
 */
export async function resendOutboxEntry(delivery: ChannelDelivery, entry: ChannelOutboxEntry): Promise<void> {
  // Nobody is asked for a signature at a moment that they have not chosen. A key of this device asks nobody.
  if (!entry.wrap && delivery.method !== 'nsec') return failOutboxEntry(entry.rumorId);
  putOutboxEntry(entry);
  const wrap = (await delivery.renewWrap(entry).catch(() => undefined)) ?? entry.wrap;
  if (!wrap) return failOutboxEntry(entry.rumorId);
  // It may have come back from a relay, or have been discarded.
  if (getOutboxEntry(entry.rumorId)) sendOutboxEntry(delivery, { ...entry, wrap });
}

/** What relays say of an earlier wrap doesn't concern the present one. */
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
