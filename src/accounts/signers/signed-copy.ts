import type { EventTemplate, NostrEvent } from '#src/core/contracts/events.ts';
import { parseRelayEvent } from '#src/core/relay/relay-frames.ts';
import { eventIdMatches, signatureEngine } from '#src/core/relay/signature-engine.ts';
import { translate } from '#src/i18n/translate.ts';

const OTHER_EVENT = {
  id: 'signer.otherEvent',
  defaultMessage: 'Your signer signed something else than was asked for. Nothing was sent.',
};

export const otherEventError = (): Error => new Error(translate(OTHER_EVENT));

/** Whether the id and the signature hold. Nothing is remembered: these events were not seen on a relay. */
export const isProperlySigned = (event: NostrEvent): boolean =>
  eventIdMatches(event) && signatureEngine().verify(event);

/**
 * What a signer outside the program made of a template: nothing when it is another event or not properly signed.
 * Signers may add tags and set the time, so only kind and content must be the same.
 */
export function parseSignedCopy(answer: unknown, { kind, content }: EventTemplate): NostrEvent | undefined {
  const event = parseRelayEvent(answer);
  return event && event.kind === kind && event.content === content && isProperlySigned(event) ? event : undefined;
}
