import { memo } from 'react';
import { useKnownProfile } from '#src/shell/ui/people/people-context.ts';
import { useDisplayName } from '#src/shell/ui/people/display-name.ts';
import type { TimelineMessage } from '#src/chat/timeline/fold/types.ts';
import { ChatMessage } from '#src/chat/timeline/message/chat-message.tsx';
import { MissingParentLine, ReplyContextLine, ReplyPreviewText } from '#src/chat/timeline/message/reply-line.tsx';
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
      replyContext={replyToId && <ReplyContext id={replyToId} parent={replyParent} onJump={onJumpToReply} />}
      onRetry={isFailed ? onRetry : undefined}
      onDiscard={isFailed ? onDiscard : undefined}
    />
  );
}, (a, b) => { const keys = new Set([...Object.keys(a), ...Object.keys(b)]); const diff = [...keys].filter((k) => !Object.is((a as any)[k], (b as any)[k])); if (diff.length) console.log('ROW', diff.join()); return diff.length === 0; });

const newestAuthorsFirst = (replies: readonly TimelineMessage[]): string[] => [
  ...new Set(replies.toReversed().map(({ pubkey }) => pubkey)),
];

interface ReplyContextProps {
  readonly id: string;
  readonly parent: TimelineMessage | undefined;
  readonly onJump: (id: string) => void;
}

function ReplyContext({ id, parent, onJump }: ReplyContextProps) {
  const name = useDisplayName(parent?.pubkey, useKnownProfile(parent?.pubkey).metadata);
  const jump = () => onJump(id);
  if (!parent) return <MissingParentLine onClick={jump} />;
  return (
    <ReplyContextLine
      name={name}
      pubkey={parent.pubkey}
      preview={<ReplyPreviewText content={parent.content} tags={parent.tags} />}
      onClick={jump}
    />
  );
}
