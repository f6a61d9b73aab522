import { memo } from 'react';
import type { TimelineMessage } from '../timeline/fold/types.ts';
import { ChatMessage } from '../timeline/message/chat-message.tsx';
import { ReplyParentPreview } from '../timeline/message/reply-parent-preview.tsx';
import type { ChatMessageProps } from '../timeline/message/types.ts';

export interface ConversationMessageProps extends Omit<
  ChatMessageProps,
  'replyContext' | 'replyCount' | 'threadParticipants' | 'lastReplyAt'
> {
  /** Of the thread below the message, oldest first. */
  readonly replies: readonly TimelineMessage[];
  readonly replyToId?: string | undefined;
  /** Missing while the answered message isn't loaded. */
  readonly replyParent?: TimelineMessage | undefined;
  readonly onJumpToReply: (id: string) => void;
}

/** A message in the list, with what it answers and the thread that it began. */
export const ConversationMessage = memo(function ConversationMessage(props: ConversationMessageProps) {
  const { onJumpToReply, replies, replyParent, replyToId, ...message } = props;
  return (
    <ChatMessage
      {...message}
      replyCount={replies.length}
      threadParticipants={newestAuthorsFirst(replies)}
      lastReplyAt={replies.at(-1)?.created_at}
      replyContext={
        replyToId && <ReplyParentPreview parentId={replyToId} parent={replyParent} onJump={onJumpToReply} />
      }
    />
  );
});

const newestAuthorsFirst = (replies: readonly TimelineMessage[]): string[] => [
  ...new Set(replies.toReversed().map(({ pubkey }) => pubkey)),
];
