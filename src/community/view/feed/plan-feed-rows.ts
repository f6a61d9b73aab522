import type { TimelineMessage } from '#src/chat/timeline/fold/types.ts';
import { tagValue } from '#src/core/nostr/tags.ts';
import { isSameLocalDay } from '#src/chat/timeline/list/window/continuation.ts';

export interface FeedRow {
  readonly message: TimelineMessage;
  readonly channelId: string;
  readonly startsDay: boolean;
  /** Whether the channel's name is shown above this row. */
  readonly startsChannel: boolean;
}

export const channelIdOf = ({ tags }: TimelineMessage): string => tagValue(tags, 'channel') ?? '';

/**
 * Consecutive messages of the same channel and day share a heading. `placeOf`: the channel that a message belongs to,
 * if not the one in which it was written.
 */
export function planFeedRows(
  messages: readonly TimelineMessage[],
  placeOf: (message: TimelineMessage) => string | undefined = channelIdOf,
): FeedRow[] {
  return messages.map((message, index) => {
    const before = messages[index - 1];
    const channelId = placeOf(message) ?? '';
    const startsDay = !before || !isSameLocalDay(before.created_at, message.created_at);
    return { message, channelId, startsDay, startsChannel: startsDay || placeOf(before) !== channelId };
  });
}
