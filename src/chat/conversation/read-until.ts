import type { TimelineMessage } from '../timeline/fold/types.ts';

/**
 * Up to when a thread has been read, in unix seconds: as far as its reader has seen it. What follows and is hidden from
 * them counts too, or the thread would stay new for ever. `replies` are all there are, oldest first.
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
