// A conversation can hold messages of two kinds, and each kind is read from its newest message down.
import type { TimelineMessage } from '#src/chat/timeline/fold/types.ts';

export interface MergeSide {
  readonly messages: readonly TimelineMessage[];
  /** Older ones may still come. */
  readonly hasMore: boolean;
}

/**
 * Both kinds in one list, oldest first. What is older than a side has been read is held back, so that nothing appears
 * above the reader later on. Only the message that somebody was sent to is shown all the same.
 */
export function mergeProtocols(
  legacy: MergeSide,
  dm17: MergeSide,
  shownAt: (message: TimelineMessage) => number,
  focusId?: string,
): readonly TimelineMessage[] {
  if (dm17.messages.length === 0) return legacy.messages;
  if (legacy.messages.length === 0) return dm17.messages;
  // One that was written long ago may have come just now, and stands with those of today.
  const readAt = (message: TimelineMessage) => Math.max(message.created_at, shownAt(message));
  const readDownTo = ({ hasMore, messages }: MergeSide) => (hasMore ? Math.min(...messages.map(readAt)) : -Infinity);
  const floor = Math.max(readDownTo(legacy), readDownTo(dm17));
  return (
    [...legacy.messages, ...dm17.messages]
      .filter((message) => readAt(message) >= floor || message.id === focusId)
      // The sort is stable, and each side stands in its own order already.
      .toSorted((a, b) => shownAt(a) - shownAt(b) || a.created_at - b.created_at)
  );
}
