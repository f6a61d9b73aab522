// Events that relays refuse because of their size. Each relay words this differently, and some only close the
// connection. So a large event that no connected relay accepts counts as too large. A slightly smaller one does
// if all relays say so.
import { translate } from '#src/i18n/translate.ts';
import { steadyMs } from '../clock.ts';
import { TooLargeError } from '../contracts/errors.ts';
import type { NostrEvent } from '../contracts/events.ts';
import type { RelayPool } from '../contracts/relay.ts';
import { refusalKind } from '../relay/relay-rejection-text.ts';
import { deliverToFirst, type PublishTargets } from './deliver-event.ts';
import { isBusy, relayErrorsIn } from './final-refusal.ts';
import { isLargeEvent } from './large-event.ts';

const TOO_LARGE = {
  id: 'publish.tooLarge',
  defaultMessage: 'This is too large for your relays, so it was not saved.',
};

/** A relay that has sent something this recently is connected. */
const CONNECTED_MS = 60_000;
/** The limit of some relays is slightly below 64 KiB. */
const LOWER_LIMIT_BYTES = 60_000;

/** Whether an event that none of these relays has accepted is too large for them. `failure` is the resulting error. */
export function isTooLarge(
  { relays: known, writeRelays }: RelayPool,
  event: NostrEvent,
  { relay, relays }: PublishTargets,
  failure: unknown,
): boolean {
  const errors = relayErrorsIn(failure);
  // Without errors, the account has no relays at the moment.
  if (errors.length === 0 || errors.some(isBusy)) return false;
  if (errors.every((error) => refusalKind(error) === 'members')) return false;
  if (errors.every((error) => refusalKind(error) === 'size') && isLargeEvent(event, LOWER_LIMIT_BYTES)) return true;
  const targets = relays ?? (relay ? [relay] : writeRelays);
  const isConnected = [...known].some(
    ([url, { heardMs }]) => steadyMs() - heardMs < CONNECTED_MS && targets.includes(url),
  );
  return isConnected && isLargeEvent(event);
}

/**
 * Sends a large event once, before it is stored and counts as published. Rejects with a `TooLargeError` if no relay
 * accepts it.
 */
export async function requireAcceptedSize(
  pool: RelayPool,
  event: NostrEvent,
  targets: PublishTargets,
  timeoutMs: number,
): Promise<void> {
  if (!isLargeEvent(event, LOWER_LIMIT_BYTES)) return;
  const refusal = await deliverToFirst(pool, event, targets, timeoutMs).then(
    () => undefined,
    (error: unknown) => error,
  );
  if (!refusal || !isTooLarge(pool, event, targets, refusal)) return;
  throw new TooLargeError('relays', translate(TOO_LARGE), { cause: refusal, event });
}
