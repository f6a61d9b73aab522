import { translate } from '#src/i18n/translate.ts';

const REJECTED = { id: 'relayRejection.rejected', defaultMessage: 'The relay rejected the message.' };
const MACHINE_PREFIX = /^(?:blocked|restricted|invalid|error|rate-limited|duplicate|pow):\s*/i;
const MAX_CHARS = 200;

/** What a relay said against an event, for the person who wrote it. */
export function relayRejectionText(error: unknown): string {
  const message = (error instanceof Error ? error.message : '').replace(MACHINE_PREFIX, '').trim();
  if (!message) return translate(REJECTED);
  return message.length > MAX_CHARS ? `${message.slice(0, MAX_CHARS - 3)}…` : message;
}
