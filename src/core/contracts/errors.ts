// Errors that distant callers distinguish. They are recognised by name, since an error may have crossed a worker
// boundary.
import type { NostrEvent } from './events.ts';

export class RelaySubscriptionClosedError extends Error {
  override readonly name = 'RelaySubscriptionClosedError';
  /** Whether the relay has answered that there is nothing, but may be hiding everything until a login. */
  readonly isHidden: boolean;
  constructor(reason?: string) {
    super('Relay closed the subscription before EOSE');
    this.isHidden = reason === HIDDEN_REASON;
  }
}

/** Why a request ends whose answer says nothing because nobody has logged in. */
export const HIDDEN_REASON = 'auth-required: the relay may hide everything that matches';

/** The event is signed and stored but not delivered yet: the outbox keeps retrying. */
export class PublishQueuedError extends Error {
  override readonly name = 'PublishQueuedError';
  readonly event: NostrEvent;
  constructor(event: NostrEvent, cause: unknown) {
    super('Event was signed and queued for retry', { cause });
    this.event = event;
  }
}

/** The caller must read the list or document again before writing it. */
export class PublishOutboxConflictError extends Error {
  override readonly name = 'PublishOutboxConflictError';
  constructor() {
    super('A newer queued edition requires a fresh source read');
  }
}

/** Nothing was published or stored. */
export class TooLargeError extends Error {
  override readonly name = 'TooLargeError';
  /** Whether relays refuse the event, or the account's remote signer can't receive it. */
  readonly limitedBy: 'relays' | 'signer';
  /** What the relays have refused. */
  readonly event: NostrEvent | undefined;
  constructor(
    limitedBy: TooLargeError['limitedBy'],
    message: string,
    options?: ErrorOptions & { readonly event?: NostrEvent },
  ) {
    super(message, options);
    this.limitedBy = limitedBy;
    this.event = options?.event;
  }
}

/** The user may not write this. The message tells them why. */
export class NotAllowedHereError extends Error {
  override readonly name = 'NotAllowedHereError';
}

export const isNotAllowedHereError = (value: unknown): value is NotAllowedHereError =>
  hasName(value, 'NotAllowedHereError');
export const isTooLargeError = (value: unknown): value is TooLargeError => hasName(value, 'TooLargeError');
export const isPublishQueuedError = (value: unknown): value is PublishQueuedError =>
  hasName(value, 'PublishQueuedError');
export const isPublishOutboxConflictError = (value: unknown): value is PublishOutboxConflictError =>
  hasName(value, 'PublishOutboxConflictError');

const hasName = (value: unknown, name: string): boolean =>
  typeof value === 'object' && value !== null && 'name' in value && value.name === name;
