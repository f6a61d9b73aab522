import type { NostrEvent } from '../contracts/events.ts';
import type { RelayPool } from '../contracts/relay.ts';
import { deleteOutboxRecord, dropAcceptedOutboxTargets } from './outbox.ts';
import { publishToRelaySet, type RelaySetPublishResult } from './publish-to-relay-set.ts';

/** One relay, each of a set, or with neither those that the pool publishes to. */
export interface PublishTargets {
  readonly relay?: string;
  readonly relays?: readonly string[];
}

/**
 * Sends an event and takes it out of the outbox as far as it was accepted. A set tells who refused; anything else fails
 * when nobody takes the event.
 */
export async function deliverEvent(
  nostr: RelayPool,
  event: NostrEvent,
  { relay, relays }: PublishTargets,
  timeoutMs: number,
): Promise<RelaySetPublishResult> {
  // An outbox that can't be changed has the event sent once more, and relays know it by its id.
  const ignoreFailure = () => {};
  if (relays) {
    const result = await publishToRelaySet(nostr, event, relays, timeoutMs);
    await dropAcceptedOutboxTargets(event.id, relays, result.rejected).catch(ignoreFailure);
    return result;
  }
  await (relay ? nostr.relay(relay) : nostr).event(event, { signal: AbortSignal.timeout(timeoutMs) });
  await deleteOutboxRecord(event.id).catch(ignoreFailure);
  return { accepted: [], rejected: [], errors: [] };
}
