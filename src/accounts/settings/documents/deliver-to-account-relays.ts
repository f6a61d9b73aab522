import { isPublishOutboxConflictError, PublishQueuedError } from '#src/core/contracts/errors.ts';
import type { NostrEvent, Rumor } from '#src/core/contracts/events.ts';
import type { RelayPool } from '#src/core/contracts/relay.ts';
import type { EventStore } from '#src/core/contracts/store.ts';
import { deliverEvent } from '#src/core/publish/deliver-event.ts';
import { enqueueOutbox } from '#src/core/publish/outbox.ts';
import { deliverDatedNow } from '../../lists/own/deliver-dated-now.ts';

export interface AccountDelivery {
  /** The name of the document, for error messages. */
  readonly label: string;
  /** Signs the same document with another date, for relays that refuse dates in the future. */
  readonly signAt?: (createdAtSecs: number) => Promise<NostrEvent>;
  /** The editions that this one includes, from the relays and this device, if `signAt` is given. */
  readonly known?: readonly Rumor[];
  /** Called when the event is safely stored on this device. */
  readonly beforePublish?: () => void | Promise<void>;
  /** See `OutboxEnqueueOptions`. */
  readonly inheritPendingTargets?: boolean;
}

const TIMEOUT_MS = 8_000;

/**
 * Delivers a document to all relays of the account. Resolves when all have accepted it. Rejects with a
 * `PublishQueuedError` when some get it later.
 */
export async function deliverToAccountRelays(
  pool: RelayPool,
  store: Pick<EventStore, 'event' | 'remove'>,
  event: NostrEvent,
  relays: readonly string[],
  { label, beforePublish, inheritPendingTargets, known = [], signAt }: AccountDelivery,
): Promise<void> {
  const isQueued = relays.length > 0 && (await enqueue(event, relays, inheritPendingTargets));
  await store.event(event);
  await beforePublish?.();
  const { accepted, rejected } = await deliverEvent(pool, event, { relays }, TIMEOUT_MS);
  if (rejected.length === 0) return;
  const dated = signAt && (await deliverDatedNow(pool, event, rejected, { known, signAt, timeoutMs: TIMEOUT_MS }));
  if (dated) {
    // Only the newest editions are read, so several dated ahead would hide those of other devices.
    const ahead = known.filter(({ created_at, pubkey }) => pubkey === event.pubkey && created_at > dated.created_at);
    const ids = ahead.map(({ id }) => id);
    if (ids.length > 0) await store.remove([{ ids }]).catch(() => {}); // The next change tries again.
    return;
  }
  const error = new Error(
    accepted.length > 0
      ? `${rejected.length} account relay ${rejected.length === 1 ? 'delivery' : 'deliveries'} remain`
      : `No account relay accepted the ${label} update`,
  );
  console.warn(`Failed to publish ${label}:`, error);
  throw isQueued ? new PublishQueuedError(event, error) : error;
}

/**
 * Returns whether the event is in the outbox. Rejects when a newer edition is already waiting there, because this one
 * must not follow it.
 */
async function enqueue(event: NostrEvent, relays: readonly string[], inheritPendingTargets?: boolean) {
  try {
    await enqueueOutbox(event, undefined, relays, { inheritPendingTargets });
    return true;
  } catch (error) {
    if (isPublishOutboxConflictError(error)) throw error;
    return false;
  }
}
