import type { NostrEvent } from '#src/core/contracts/events.ts';
import type { RelayUrl } from '#src/core/contracts/ids.ts';
import { broadcastWrap } from '#src/core/publish/broadcast-wrap.ts';
import { relayCountsAsDelivered } from '#src/core/publish/relay-acks.ts';
import type { DmDelivery } from './types.ts';

/**
 * Resolves when the event is on a relay that its reader uses, and rejects otherwise. `onTaken` may also be called
 * later, because a relay may answer late. `rumorId`: the message in the event.
 */
export function deliverToInbox(
  { method, ownRelays, pool, self }: Pick<DmDelivery, 'method' | 'ownRelays' | 'pool' | 'self'>,
  inbox: readonly RelayUrl[],
  event: NostrEvent,
  onTaken: () => void,
  rumorId?: string,
): Promise<void> {
  return new Promise((resolve, reject) => {
    const onStatus = (status?: 'failed') => {
      if (status === 'failed') return reject(new Error('No relay has taken the message'));
      onTaken();
      resolve();
    };
    void broadcastWrap(pool, [...new Set([...inbox, ...ownRelays])], event, method, onStatus, {
      ...(rumorId && { message: { feature: 'dm', place: self, rumorId } }),
      onAccept: () => {},
      countsAsDelivered: (relay) => (inbox.length === 0 || inbox.includes(relay)) && relayCountsAsDelivered(relay),
    });
  });
}
