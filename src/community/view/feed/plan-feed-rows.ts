import type { TimelineMessage } from '#src/chat/timeline/fold/types.ts';
import { tagValue } from '#src/chat/timeline/fold/tags.ts';
import { isSameLocalDay } from '#src/chat/timeline/list/window/continuation.ts';

export interface FeedRow {
  readonly message: TimelineMessage;
  readonly channelId: string;
  readonly startsDay: boolean;
  /** The channel is named again here. */
  readonly startsChannel: boolean;
}

export const channelIdOf = ({ tags }: TimelineMessage): string => tagValue(tags, 'channel') ?? '';

/** Neighbours from one channel and one day share a heading. `placeOf`: where a message stands, if not where it was written. */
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
