import type { NostrFilter } from '../contracts/events.ts';
import { GIFT_WRAP_JITTER_SECS, GIFT_WRAP_KIND } from '../nostr/kinds.ts';
import { bootTagOf } from './boot-record.ts';

/** Events may reach a relay a moment after their timestamp. */
const OVERLAP_SECS = 60;
/** Older events are read by the code that fetches whole histories. */
const MAX_BACK_SECS = 604_800;
const FIRST_BACK_SECS = 300;
/** Gift wraps are backdated by up to two days, so that their timestamps reveal nothing (NIP-59). */
const WRAP_BACK_SECS = GIFT_WRAP_JITTER_SECS + 3_600;
const FIRST_WRAP_LIMIT = 100;
const WRAP_LIMIT = 10;
const THREAD_LIMIT = 100;

/**
 * The start of a round's request to a relay, in Unix seconds. `cursorSecs` is the timestamp of the newest event that
 * the relay has sent before.
 */
export const roundSince = (cursorSecs: number | undefined, nowSecs: number): number =>
  cursorSecs === undefined ? nowSecs - FIRST_BACK_SECS : Math.max(cursorSecs - OVERLAP_SECS, nowSecs - MAX_BACK_SECS);

/** `warm`: the relay has answered before, so little can be missing. */
export function shapeRoundFilters(
  filters: readonly NostrFilter[],
  sinceSecs: number,
  nowSecs: number,
  keepOwnSince: boolean,
  warm: boolean,
): NostrFilter[] {
  return filters.map((filter) => {
    if (isGiftWrapFilter(filter)) {
      // Wraps sent since then can be backdated by that much.
      const since = Math.min(sinceSecs - GIFT_WRAP_JITTER_SECS, nowSecs - WRAP_BACK_SECS);
      return { ...filter, since, limit: warm ? WRAP_LIMIT : FIRST_WRAP_LIMIT };
    }
    const since = keepOwnSince ? (filter.since ?? sinceSecs) : sinceSecs;
    const isLongThread = warm && !keepOwnSince && isThreadFilter(filter) && (filter.limit ?? 0) > THREAD_LIMIT;
    return { ...filter, since, ...(isLongThread && { limit: THREAD_LIMIT }) };
  });
}

/** Gift wraps name their recipient, and another job reads all of them. */
export const isGiftWrapFilter = ({ authors, kinds, '#p': recipients }: NostrFilter): boolean =>
  !authors && kinds?.length === 1 && kinds[0] === GIFT_WRAP_KIND && !!recipients?.length;

/** Whether the filter is for comments or statuses of tickets. */
const isThreadFilter = (filter: NostrFilter): boolean => {
  const tag = bootTagOf(filter)?.tag;
  return tag === '#E' || tag === '#e';
};
