import { isClockMeasured, nowSeconds } from '#src/core/clock.ts';
import type { Rumor } from '#src/core/contracts/events.ts';
import { editionAddress } from '#src/core/relay/newest-editions.ts';

/** Relays should take nothing that is dated further ahead. */
const MAX_AHEAD_SECS = 900;
/** As long as nobody has told the time, the device's clock may be behind. */
const MAX_WRONG_SECS = 86_400;

export const isDatedAhead = ({ created_at }: Pick<Rumor, 'created_at'>): boolean =>
  created_at > nowSeconds() + (isClockMeasured() ? MAX_AHEAD_SECS : MAX_WRONG_SECS);

/** What is said ahead of its time counts only then. It would stay unread, and below all others. */
export const withoutAhead = <Event extends Rumor>(events: readonly Event[]): readonly Event[] =>
  events.some(isDatedAhead)
    ? events.filter((event) => editionAddress(event) !== undefined || !isDatedAhead(event))
    : events;

/** What a relay has signed with a clock that ran ahead would hide all that it says until then. */
export function withoutWronglyDated(stored: readonly Rumor[], answer: readonly Rumor[]): readonly Rumor[] {
  if (!stored.some(isDatedAhead)) return stored;
  const answered = new Set(answer.map(editionAddress));
  return stored.filter((event) => !isDatedAhead(event) || !answered.has(editionAddress(event)));
}
