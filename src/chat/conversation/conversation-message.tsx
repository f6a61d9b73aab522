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
  /** Of the thread below the message, oldest first. */
  readonly replies?: readonly TimelineMessage[] | undefined;
  /** The message that this one answers. */
  readonly replyToId?: string | undefined;
  /** Missing while that one isn't loaded. */
  readonly replyParent?: TimelineMessage | undefined;
  readonly onJumpToReply: (id: string) => void;
}

const NO_REPLIES: readonly TimelineMessage[] = [];

/** A message with what it answers and the thread that it began. It draws again only when one of its properties changes. */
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
          // The quoted words are there, whoever has written them.
          parseQuoteTag(message.event.tags) && <MissingParentLine />
        )
      }
    />
  );
});

const newestAuthorsFirst = (replies: readonly TimelineMessage[]): string[] => [
  ...new Set(replies.toReversed().map(({ pubkey }) => pubkey)),
];
