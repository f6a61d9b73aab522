import { isClockMeasured, nowSeconds } from '#src/core/clock.ts';
import type { Rumor } from '#src/core/contracts/events.ts';
import { editionAddress } from '#src/core/relay/newest-editions.ts';

/** Relays shouldn't accept events that are dated further ahead. */
const MAX_AHEAD_SECS = 900;
/** Until the time has been compared with a relay's, the device's clock may be behind. */
const MAX_WRONG_SECS = 86_400;

export const isDatedAhead = ({ created_at }: Pick<Rumor, 'created_at'>): boolean =>
  created_at > nowSeconds() + (isClockMeasured() ? MAX_AHEAD_SECS : MAX_WRONG_SECS);

/**
 * Removes events with a future date, which would stay unread and below all others until then. Replaceable events are
 * kept.
 */
export const withoutAhead = <Event extends Rumor>(events: readonly Event[]): readonly Event[] =>
  events.some(isDatedAhead)
    ? events.filter((event) => editionAddress(event) !== undefined || !isDatedAhead(event))
    : events;

/**
 * Removes stored events that the relay has signed with a clock that was ahead, because they would hide its newer ones.
 */
export function withoutWronglyDated(stored: readonly Rumor[], answer: readonly Rumor[]): readonly Rumor[] {
  if (!stored.some(isDatedAhead)) return stored;
  const answered = new Set(answer.map(editionAddress));
  return stored.filter((event) => !isDatedAhead(event) || !answered.has(editionAddress(event)));
}
