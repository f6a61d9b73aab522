import type { NostrEvent } from '../contracts/events.ts';
import type { RelayPool } from '../contracts/relay.ts';
import { publishToAnyRelay } from '../relay/publish-to-any-relay.ts';
import { isFinalRefusal } from './final-refusal.ts';
import { deleteOutboxRecord, dropAcceptedOutboxTargets, enqueueOutbox, markOutboxTaken } from './outbox.ts';
import { publishToRelaySet, type RelaySetPublishResult } from './publish-to-relay-set.ts';

const TIMEOUT_MS = 8_000;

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
  if (relays) return deliverToSet(nostr, event, relays, timeoutMs);
  await (relay ? nostr.relay(relay) : nostr).event(event, { signal: AbortSignal.timeout(timeoutMs) });
  await deleteOutboxRecord(event.id).catch(ignoreFailure);
  return { accepted: [], rejected: [], errors: [] };
}

async function deliverToSet(
  pool: Pick<RelayPool, 'relay'>,
  event: NostrEvent,
  relays: readonly string[],
  timeoutMs: number,
): Promise<RelaySetPublishResult> {
  const result = await publishToRelaySet(pool, event, relays, timeoutMs);
  const { accepted, errors, rejected } = result;
  // Once another relay has the event, one that would refuse it again isn't asked any more.
  const waiting = rejected.filter((_, at) => accepted.length === 0 || !isFinalRefusal(errors[at]));
  await dropAcceptedOutboxTargets(event.id, relays, waiting).catch(ignoreFailure);
  return result;
}

/**
 * For editions that every relay should have, although one is enough for the user. Resolves when the first relay has
 * accepted it; the outbox keeps the others until they have as well. If none accepts it, this rejects with `message`, and
 * nothing is sent later.
 */
export async function publishToEachRelay(
  pool: Pick<RelayPool, 'relay'>,
  relays: readonly string[],
  event: NostrEvent,
  message: string,
): Promise<void> {
  // On a full device, the event is sent only now.
  await enqueueOutbox(event, undefined, relays, { inheritPendingTargets: false }).catch(ignoreFailure);
  // Both calls share the relays' answers.
  void deliverToSet(pool, event, relays, TIMEOUT_MS);
  try {
    await publishToAnyRelay(pool, relays, event, message);
  } catch (error) {
    await deleteOutboxRecord(event.id).catch(ignoreFailure);
    throw error;
  }
  await markOutboxTaken(event.id).catch(ignoreFailure);
}

/** If the outbox can't be updated, the event is sent once more, and relays recognise it by its id. */
const ignoreFailure = () => {};
