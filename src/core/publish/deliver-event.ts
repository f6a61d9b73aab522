import type { NostrEvent } from '../contracts/events.ts';
import type { RelayPool } from '../contracts/relay.ts';
import { deleteOutboxRecord, dropAcceptedOutboxTargets } from './outbox.ts';
import { publishToRelaySet, type RelaySetPublishResult } from './publish-to-relay-set.ts';

/** One relay, every relay of a set, or if neither is given, the relays that the pool publishes to. */
export interface PublishTargets {
  readonly relay?: string;
  readonly relays?: readonly string[];
}

/**
 * Sends an event and removes it from the outbox for the relays that accepted it. With `relays` the result lists
 * refusals; otherwise the promise rejects when no relay accepts the event.
 */
export async function deliverEvent(
  nostr: RelayPool,
  event: NostrEvent,
  { relay, relays }: PublishTargets,
  timeoutMs: number,
): Promise<RelaySetPublishResult> {
  // If the outbox can't be updated, the event is sent once more, and relays recognise it by its id.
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
