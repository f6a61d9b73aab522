import { lastPairMemo } from '#src/chat/timeline/fold/last-pair-memo.ts';
import type { TimelineMessage } from '#src/chat/timeline/fold/types.ts';
import { compareByTime } from '../model/compare-by-time.ts';

/** Messages that lie further apart than this from the next one don't say where the history goes on. */
const STRAY_SECS = 21_600;

/** One of each id, oldest first. The device keeps no signatures, so a signed copy stays. */
export function mergeEventsById(events: readonly TimelineMessage[]): TimelineMessage[] {
  const byId = new Map<string, TimelineMessage>();
  for (const event of events) if (event.sig || !byId.get(event.id)?.sig) byId.set(event.id, event);
  return [...byId.values()].sort(compareByTime);
}

type Events = readonly TimelineMessage[];

/** The events of a conversation, with those that stand apart from it. Several parts of a page need both. */
export const withRelated = lastPairMemo((events: Events, related: Events): Events =>
  related.length > 0 ? mergeEventsById([...related, ...events]) : events,
);

/**
 * The second at which older messages begin. It may hold more of them, so it is asked for again. One stray event that is
 * far older than all others would skip what lies between.
 */
export function olderPageCursor(events: readonly Pick<TimelineMessage, 'created_at'>[]): number | undefined {
  const [oldest, second] = events.map(({ created_at }) => created_at).toSorted((a, b) => a - b);
  return oldest !== undefined && second !== undefined && second - oldest > STRAY_SECS ? second : oldest;
}

/** Where the page after this one begins: further back in any case. */
export function nextPageCursor(page: readonly Pick<TimelineMessage, 'created_at'>[], cursor: number): number {
  return Math.min(olderPageCursor(page) ?? cursor, cursor - 1);
}
