import type { NostrEvent } from '#src/core/contracts/events.ts';
import type { RelayUrl } from '#src/core/contracts/ids.ts';
import { broadcastWrap } from '#src/core/publish/broadcast-wrap.ts';
import { relayCountsAsDelivered } from '#src/core/publish/relay-acks.ts';
import type { DmDelivery } from './types.ts';

/**
 * Resolves when an event is where its reader looks for messages, and fails when it is not. `onTaken` can be called after
 * that: a relay may answer late.
 */
export function deliverToInbox(
  { method, ownRelays, pool }: Pick<DmDelivery, 'method' | 'ownRelays' | 'pool'>,
  inbox: readonly RelayUrl[],
  event: NostrEvent,
  onTaken: () => void,
): Promise<void> {
  return new Promise((resolve, reject) => {
    const onStatus = (status?: 'failed') => {
      if (status === 'failed') return reject(new Error('No relay has taken the message'));
      onTaken();
      resolve();
    };
    void broadcastWrap(pool, [...new Set([...inbox, ...ownRelays])], event, method, onStatus, {
      onAccept: () => {},
      countsAsDelivered: (relay) => (inbox.length === 0 || inbox.includes(relay)) && relayCountsAsDelivered(relay),
    });
  });
}
