import { memo } from 'react';
import type { TimelineMessage } from '#src/chat/timeline/fold/types.ts';
import { ChatMessage } from '#src/chat/timeline/message/chat-message.tsx';
import { ReplyParentPreview } from '#src/chat/timeline/message/reply-parent-preview.tsx';
import type { ChatMessageProps } from '#src/chat/timeline/message/types.ts';

export interface ChannelMessageProps extends Omit<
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

/** A message of an encrypted channel, with what it answers and the thread that it began. */
export const ChannelMessage = memo(function ChannelMessage(props: ChannelMessageProps) {
  const { onDiscard, onJumpToReply, onRetry, replies, replyParent, replyToId, ...message } = props;
  const isFailed = message.sendStatus === 'failed';
  return (
    <ChatMessage
      {...message}
      rumor={message.event}
      replyCount={replies.length}
      threadParticipants={newestAuthorsFirst(replies)}
      lastReplyAt={replies.at(-1)?.created_at}
      replyContext={
        replyToId && <ReplyParentPreview parentId={replyToId} parent={replyParent} onJump={onJumpToReply} />
      }
      onRetry={isFailed ? onRetry : undefined}
      onDiscard={isFailed ? onDiscard : undefined}
    />
  );
});

const newestAuthorsFirst = (replies: readonly TimelineMessage[]): string[] => [
  ...new Set(replies.toReversed().map(({ pubkey }) => pubkey)),
];
