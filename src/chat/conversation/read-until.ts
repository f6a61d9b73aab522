import type { TimelineMessage } from '../timeline/fold/types.ts';

/**
 * The time up to which a thread has been read, in Unix seconds. Includes hidden replies that follow the last one seen;
 * otherwise the thread would stay unread. `replies` must be complete and oldest first.
 */
export function readUntil(
  seen: readonly TimelineMessage[],
  replies: readonly TimelineMessage[],
  isShown: (message: TimelineMessage) => boolean,
): number {
  let until = Math.max(0, ...seen.map(({ created_at }) => created_at));
  if (until === 0) return until;
  for (const reply of replies) {
    if (reply.created_at <= until) continue;
    if (isShown(reply)) break;
    until = reply.created_at;
  }
  return until;
}
