import { groupBy } from '#src/core/group-by.ts';
import type { TimelineMessage } from '#src/chat/timeline/fold/types.ts';

/**
 * Returns up to when a thread has been read, in unix seconds. Only passes a second if the user has seen all of its
 * replies.
 */
export function readUpToWatermark(
  replies: readonly Pick<TimelineMessage, 'created_at' | 'id'>[],
  seenIds: ReadonlySet<string>,
  watermark: number,
): number {
  const unread = replies.filter(({ created_at }) => created_at > watermark);
  const bySecond = groupBy(
    unread.toSorted((a, b) => a.created_at - b.created_at),
    ({ created_at }) => created_at,
  );
  let until = watermark;
  for (const [secs, group] of bySecond) {
    if (!group.every(({ id }) => seenIds.has(id))) break;
    until = secs;
  }
  return until;
}
