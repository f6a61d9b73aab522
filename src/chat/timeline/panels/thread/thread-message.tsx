import type { TimelineMessage } from '#src/chat/timeline/fold/types.ts';
import { ConversationMessage, type ConversationMessageProps } from '../../../conversation/conversation-message.tsx';
import { parseQuoteTag } from '../../list/quotes/quote-tag.ts';

export interface ThreadMessageProps extends ConversationMessageProps {
  /** The message that this one may quote. */
  readonly quoteParent?: TimelineMessage | undefined;
}

/** A message in its thread. Shows the answered message if it quotes it, or if it isn't the thread's root. */
export function ThreadMessage({ quoteParent, replyParent, ...message }: ThreadMessageProps) {
  const isQuoting = parseQuoteTag(message.event.tags) !== undefined;
  const parent = isQuoting ? (quoteParent ?? replyParent) : replyParent;
  return <ConversationMessage {...message} replyToId={parent?.id} replyParent={parent} />;
}
