import type { Rumor } from '#src/core/contracts/events.ts';
import { isBroadcastReply, threadRootIdOf, threadRootOrSelf } from '#src/chat/timeline/fold/thread-tags.ts';

/**
 * The root of the thread that contains a message of a group or workspace. Undefined for messages that are shown in the
 * conversation itself.
 */
export function threadAround(event: Pick<Rumor, 'id' | 'kind' | 'tags'>): string | undefined {
  const root = threadRootIdOf(event) ?? threadRootOrSelf(event);
  return root === event.id || isBroadcastReply(event.tags) ? undefined : root;
}
