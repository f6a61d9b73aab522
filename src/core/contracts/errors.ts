// Failures that callers far away tell apart. They know them by name, since an error may cross a worker.
import type { NostrEvent } from './events.ts';

export class RelaySubscriptionClosedError extends Error {
  override readonly name = 'RelaySubscriptionClosedError';
  constructor() {
    super('Relay closed the subscription before EOSE');
  }
}

/** Not delivered yet, but signed and kept: the outbox goes on trying. */
export class PublishQueuedError extends Error {
  override readonly name = 'PublishQueuedError';
  readonly event: NostrEvent;
  constructor(event: NostrEvent, cause: unknown) {
    super('Event was signed and queued for retry', { cause });
    this.event = event;
  }
}

/** Read the list or document again before writing it. */
export class PublishOutboxConflictError extends Error {
  override readonly name = 'PublishOutboxConflictError';
  constructor() {
    super('A newer queued edition requires a fresh source read');
  }
}

export const isPublishQueuedError = (value: unknown): value is PublishQueuedError =>
  hasName(value, 'PublishQueuedError');
export const isPublishOutboxConflictError = (value: unknown): value is PublishOutboxConflictError =>
  hasName(value, 'PublishOutboxConflictError');

const hasName = (value: unknown, name: string): boolean =>
  typeof value === 'object' && value !== null && 'name' in value && value.name === name;
