import type { EventTemplate, NostrEvent } from '#src/core/contracts/events.ts';
import { parseRelayEvent } from '#src/core/relay/relay-frames.ts';
import { eventIdMatches, signatureEngine } from '#src/core/relay/signature-engine.ts';
import { translate } from '#src/i18n/translate.ts';

const OTHER_EVENT = {
  id: 'signer.otherEvent',
  defaultMessage: 'Your signer signed something else than was asked for. Nothing was sent.',
};

export const otherEventError = (): Error => new Error(translate(OTHER_EVENT));

/**
 * Whether the id and the signature are valid. The result isn't cached, because these events haven't been on a relay.
 */
export const isProperlySigned = (event: NostrEvent): boolean =>
  eventIdMatches(event) && signatureEngine().verify(event);

/**
 * The event that an external signer returned for a template; undefined when it is a different event or not properly
 * signed. Signers may add tags and change the timestamp, so only kind and content must match.
 */
export function parseSignedCopy(answer: unknown, { kind, content }: EventTemplate): NostrEvent | undefined {
  const event = parseRelayEvent(answer);
  return event && event.kind === kind && event.content === content && isProperlySigned(event) ? event : undefined;
}
