import { quotedEventIdOf } from '#src/chat/timeline/fold/rows/message-references.ts';
import type { TimelineMessage } from '#src/chat/timeline/fold/types.ts';

/** The message that this one answers: what it quotes, or for messages from elsewhere what their markers say (NIP-10). */
export function replyParentIdOf(message: Pick<TimelineMessage, 'content' | 'tags'>): string | undefined {
  const marked = (marker: string) => message.tags.find((tag) => tag[0] === 'e' && tag[3] === marker)?.[1];
  return quotedEventIdOf(message) ?? marked('reply') ?? marked('root');
}
