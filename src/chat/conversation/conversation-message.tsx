import { memo } from 'react';
import { referredAuthorOf } from '../timeline/fold/message-references.ts';
import type { TimelineMessage } from '../timeline/fold/types.ts';
import { parseQuoteTag } from '../timeline/list/quotes/quote-tag.ts';
import { ChatMessage } from '../timeline/message/chat-message.tsx';
import { MissingParentLine } from '../timeline/message/reply-line.tsx';
import { ReplyParentPreview } from '../timeline/message/reply-parent-preview.tsx';
import type { ChatMessageProps } from '../timeline/message/types.ts';

export interface ConversationMessageProps extends Omit<
  ChatMessageProps,
  'replyContext' | 'replyCount' | 'threadParticipants' | 'lastReplyAt'
> {
  /** The replies in the message's thread, oldest first. */
  readonly replies?: readonly TimelineMessage[] | undefined;
  /** The id of the message that this one replies to. */
  readonly replyToId?: string | undefined;
  /** Undefined while that message isn't loaded. */
  readonly replyParent?: TimelineMessage | undefined;
  readonly onJumpToReply: (id: string) => void;
}

const NO_REPLIES: readonly TimelineMessage[] = [];

/**
 * A message with the message it replies to and a summary of its thread. Renders again only if one of its properties
 * changes.
 */
export const ConversationMessage = memo(function ConversationMessage(props: ConversationMessageProps) {
  const { onJumpToReply, replies = NO_REPLIES, replyParent, replyToId, ...message } = props;
  return (
    <ChatMessage
      {...message}
      replyCount={replies.length}
      threadParticipants={newestAuthorsFirst(replies)}
      lastReplyAt={replies.at(-1)?.created_at}
      replyContext={
        replyToId ? (
          <ReplyParentPreview
            parentId={replyToId}
            parent={replyParent}
            author={referredAuthorOf(message.event, replyToId)}
            onJump={onJumpToReply}
          />
        ) : (
          // The quoted text can be shown without the original message.
          parseQuoteTag(message.event.tags) && <MissingParentLine />
        )
      }
    />
  );
});

const newestAuthorsFirst = (replies: readonly TimelineMessage[]): string[] => [
  ...new Set(replies.toReversed().map(({ pubkey }) => pubkey)),
];
