import { isPublishOutboxConflictError, PublishQueuedError } from '#src/core/contracts/errors.ts';
import type { NostrEvent } from '#src/core/contracts/events.ts';
import type { RelayPool } from '#src/core/contracts/relay.ts';
import type { EventStore } from '#src/core/contracts/store.ts';
import { deliverEvent } from '#src/core/publish/deliver-event.ts';
import { enqueueOutbox } from '#src/core/publish/outbox.ts';

export interface AccountDelivery {
  /** What is delivered, for error texts. */
  readonly label: string;
  /** The event is safe on this device. */
  readonly beforePublish?: () => void | Promise<void>;
  /** See `OutboxEnqueueOptions`. */
  readonly inheritPendingTargets?: boolean;
}

const TIMEOUT_MS = 8_000;

/**
 * How every document of an account reaches its relays. Resolves when all have taken it; a `PublishQueuedError` says
 * that it waits in the outbox for the others.
 */
export async function deliverToAccountRelays(
  pool: RelayPool,
  store: Pick<EventStore, 'event'>,
  event: NostrEvent,
  relays: readonly string[],
  { label, beforePublish, inheritPendingTargets }: AccountDelivery,
): Promise<void> {
  const isQueued = relays.length > 0 && (await enqueue(event, relays, inheritPendingTargets));
  await store.event(event);
  await beforePublish?.();
  const { accepted, rejected } = await deliverEvent(pool, event, { relays }, TIMEOUT_MS);
  if (rejected.length === 0) return;
  const error = new Error(
    accepted.length > 0
      ? `${rejected.length} account relay ${rejected.length === 1 ? 'delivery' : 'deliveries'} remain`
      : `No account relay accepted the ${label} update`,
  );
  console.warn(`Failed to publish ${label}:`, error);
  throw isQueued ? new PublishQueuedError(event, error) : error;
}

/** Whether the outbox has the event. A newer edition that waits there must not be followed by this one. */
async function enqueue(event: NostrEvent, relays: readonly string[], inheritPendingTargets?: boolean) {
  try {
    await enqueueOutbox(event, undefined, relays, { inheritPendingTargets });
    return true;
  } catch (error) {
    if (isPublishOutboxConflictError(error)) throw error;
    return false;
  }
}
