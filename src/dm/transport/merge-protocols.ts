// A conversation can contain both old-style (NIP-04) and private (NIP-17) messages. Both sides are loaded backwards
// from their newest message.
import type { TimelineMessage } from '#src/chat/timeline/fold/types.ts';

export interface MergeSide {
  readonly messages: readonly TimelineMessage[];
  /** Whether older messages may follow. */
  readonly hasMore: boolean;
}

/**
 * Both kinds in one list, oldest first. Messages from before the loaded part of the other side are held back, so that
 * nothing is inserted above the reader later. Only the message with `focusId` is always included.
 */
export function mergeProtocols(
  legacy: MergeSide,
  dm17: MergeSide,
  shownAt: (message: TimelineMessage) => number,
  focusId?: string,
): readonly TimelineMessage[] {
  if (dm17.messages.length === 0) return legacy.messages;
  if (legacy.messages.length === 0) return dm17.messages;
  // A message with an old date may have arrived just now, and is then shown among the newest.
  const readAt = (message: TimelineMessage) => Math.max(message.created_at, shownAt(message));
  const readDownTo = ({ hasMore, messages }: MergeSide) => (hasMore ? Math.min(...messages.map(readAt)) : -Infinity);
  const floor = Math.max(readDownTo(legacy), readDownTo(dm17));
  return (
    [...legacy.messages, ...dm17.messages]
      .filter((message) => readAt(message) >= floor || message.id === focusId)
      // The sort is stable, and each side is already in order.
      .toSorted((a, b) => shownAt(a) - shownAt(b) || a.created_at - b.created_at)
  );
}
