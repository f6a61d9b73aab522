import { memo } from 'react';
import type { TimelineMessage } from '#src/chat/timeline/fold/types.ts';
import { parseQuoteTag } from '../../list/quotes/quote-tag.ts';
import { ChatMessage } from '../../message/chat-message.tsx';
import { MissingParentLine } from '../../message/reply-line.tsx';
import { ReplyParentPreview } from '../../message/reply-parent-preview.tsx';
import type { ChatMessageProps } from '../../message/types.ts';

export interface ThreadMessageProps extends Omit<ChatMessageProps, 'replyContext' | 'onOpenThread'> {
  /** The message that this one answers, if that isn't the thread's first. */
  readonly replyParent?: TimelineMessage | undefined;
  /** The message whose words this one may quote. */
  readonly quoteParent?: TimelineMessage | undefined;
  /** Leads to another message of the same thread. */
  readonly onJumpToReply: (id: string) => void;
}

/** A message in its thread. All that can be done with it in the conversation can be done with it here. */
export const ThreadMessage = memo(function ThreadMessage(props: ThreadMessageProps) {
  const { replyParent, quoteParent = replyParent, onJumpToReply, ...message } = props;
  const isQuoting = parseQuoteTag(message.event.tags) !== undefined;
  const parent = isQuoting ? quoteParent : replyParent;
  return (
    <ChatMessage
      {...message}
      replyContext={
        parent ? (
          <ReplyParentPreview parentId={parent.id} parent={parent} onJump={onJumpToReply} />
        ) : (
          // The words are there, whoever has written them.
          isQuoting && <MissingParentLine />
        )
      }
    />
  );
});
