import { getActivePubkey } from '../config/active-account.ts';
import type { NostrEvent } from '../contracts/events.ts';
import { lazyModule } from '../waves.ts';
import type { OwedMessage } from './owed-events.ts';

export const loadOwedEvents = lazyModule('page', () => import('./owed-events.ts'));

/**
 * An event counts as sent as soon as one relay has it. That relay can be lost for good, so the device also sends the
 * event to those that were down, slow or busy, even if the page is closed meanwhile. Call it once a relay has accepted
 * the event. `answers`: those of all relays, in the same order. Replaceable events go through the outbox instead, which
 * drops older editions.
 */
export function oweToRelays(
  event: NostrEvent,
  relays: readonly string[],
  answers: readonly Promise<unknown>[],
  message?: OwedMessage,
): void {
  const account = getActivePubkey();
  const answersOf = new Map(relays.map((relay, index) => [relay, answers[index]]));
  loadOwedEvents()
    .then(({ keepOwedEvent }) => keepOwedEvent(account, { event, message }, answersOf))
    .catch(() => {}); // Without a database, nothing can be kept.
}
