import { lastPairMemo } from '#src/chat/timeline/fold/last-pair-memo.ts';
import type { TimelineMessage } from '#src/chat/timeline/fold/types.ts';
import { compareByTime } from '../model/compare-by-time.ts';

/** A message that is this much older than the next one isn't used as the start of older pages. */
const STRAY_SECS = 21_600;

/**
 * Removes duplicates and sorts by date, oldest first. Signed copies are preferred, because the device stores no
 * signatures.
 */
export function mergeEventsById(events: readonly TimelineMessage[]): TimelineMessage[] {
  const byId = new Map<string, TimelineMessage>();
  for (const event of events) if (event.sig || !byId.get(event.id)?.sig) byId.set(event.id, event);
  return [...byId.values()].sort(compareByTime);
}

type Events = readonly TimelineMessage[];

/**
 * The events of a conversation, merged with separately loaded ones. Memoised, because several parts of a page need the
 * result.
 */
export const withRelated = lastPairMemo((events: Events, related: Events): Events =>
  related.length > 0 ? mergeEventsById([...related, ...events]) : events,
);

/**
 * The second at which the next older page starts. It is included again, because there may be more messages in it. A
 * single event that is much older than the others is skipped, because it would hide the messages in between.
 */
export function olderPageCursor(events: readonly Pick<TimelineMessage, 'created_at'>[]): number | undefined {
  const [oldest, second] = events.map(({ created_at }) => created_at).toSorted((a, b) => a - b);
  return oldest !== undefined && second !== undefined && second - oldest > STRAY_SECS ? second : oldest;
}

/** Where the page after this one starts. Always further back than `cursor`. */
export function nextPageCursor(page: readonly Pick<TimelineMessage, 'created_at'>[], cursor: number): number {
  return Math.min(olderPageCursor(page) ?? cursor, cursor - 1);
}
