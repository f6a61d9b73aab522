import { nowSeconds } from '#src/core/clock.ts';
import { isExpired } from '../timeline/fold/disappearing/expiration.ts';
import type { ReplyTarget, TimelineTransport } from '../timeline/fold/types.ts';

/** Whether a message that isn't in the list is outside the loaded range. Otherwise it was deleted or has expired. */
export function isOutOfReach(
  { created_at, tags }: ReplyTarget,
  { hasMore, hasNewer, messages }: Pick<TimelineTransport, 'hasMore' | 'hasNewer' | 'messages'>,
): boolean {
  const isAbove = hasMore && created_at <= (messages[0]?.created_at ?? Infinity);
  const isBelow = hasNewer && created_at >= (messages.at(-1)?.created_at ?? 0);
  return Boolean(isAbove || isBelow) && !isExpired(tags, nowSeconds());
}
