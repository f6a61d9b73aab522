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
  const floor = Math.max(readDownTo(legacy), readDownTo(dm17));
  return (
    [...legacy.messages, ...dm17.messages]
      .filter(({ created_at, id }) => created_at >= floor || id === focusId)
      // The sort is stable, and each side stands in its own order already.
      .toSorted((a, b) => shownAt(a) - shownAt(b) || a.created_at - b.created_at)
  );
}

const readDownTo = ({ hasMore, messages }: MergeSide): number =>
  hasMore ? Math.min(...messages.map(({ created_at }) => created_at)) : -Infinity;
