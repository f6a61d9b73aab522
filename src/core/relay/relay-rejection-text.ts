import { translate } from '#src/i18n/translate.ts';
import { type RefusalKind, refusalKindOf } from './refusal-kind.ts';

const REJECTED = { id: 'relayRejection.rejected', defaultMessage: 'The relay rejected the message.' };
const MACHINE_PREFIX = /^(?:blocked|restricted|invalid|error|rate-limited|duplicate|pow):\s*/i;
const MAX_CHARS = 200;

/** The relay's reason for refusing an event, for the user who wrote it. */
export function relayRejectionText(error: unknown): string {
  const message = (error instanceof Error ? error.message : '').replace(MACHINE_PREFIX, '').trim();
  if (!message) return translate(REJECTED);
  return message.length > MAX_CHARS ? `${message.slice(0, MAX_CHARS - 3)}…` : message;
}

/** A relay can't be reached, or its connection was closed before it answered. */
export class RelayAwayError extends Error {
  override readonly name = 'RelayAwayError';
}

/** A relay has refused an event. The message is the relay's own. */
export class RelayRefusalError extends Error {
  override readonly name = 'RelayRefusalError';
  readonly kind: RefusalKind = refusalKindOf(this.message);
}

export const isRefusal = (error: unknown): error is RelayRefusalError =>
  error instanceof Error && error.name === 'RelayRefusalError';

/** Undefined if the relay hasn't refused the event, but didn't answer. */
export const refusalKind = (error: unknown): RefusalKind | undefined => (isRefusal(error) ? error.kind : undefined);

/** Whether the relay didn't answer. It may have the event anyway. */
export const isSilence = (error: unknown): boolean =>
  error instanceof Error && ['TimeoutError', 'AbortError', 'RelayAwayError'].includes(error.name);
