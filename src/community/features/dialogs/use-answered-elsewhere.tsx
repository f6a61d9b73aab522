import type { ConversationProps } from '#src/chat/conversation/types.ts';
import type { ConversationMessageProps } from '#src/chat/conversation/conversation-message.tsx';
import { useSteady } from '#src/chat/conversation/use-steady.ts';
import { replyParentIdOf } from '#src/chat/timeline/fold/message-references.ts';
import type { TimelineMessage } from '#src/chat/timeline/fold/types.ts';
import { useChannelReplyParents } from '#src/community/view/channel/use-channel-reply-parents.ts';
import { useCommunityPage } from '#src/community/view/community-page.ts';
import { messageChannelId } from '../topics/topic-moves.ts';

/**
 * A dialog can contain a reply without the message that it answers. That message is then shown above the reply, with a
 * link to where it was written.
 */
export function useAnsweredElsewhere(messages: readonly TimelineMessage[]): Pick<ConversationProps, 'allMessages'> & {
  /** The properties that differ for such a reply. */
  readonly answeredElsewhere: (message: TimelineMessage) => Partial<ConversationMessageProps> | undefined;
} {
  const { channels, community, openMessage } = useCommunityPage();
  const listed = new Set(messages.map(({ id }) => id));
  const answered = useChannelReplyParents(community, channels, messages, listed);
  const open = useSteady((id: string) => {
    // If this device lacks the message, opens the channel at the reply, which is nearby.
    const message = answered.get(id) ?? messages.find((answer) => replyParentIdOf(answer) === id);
    const channelId = message && messageChannelId(message);
    if (channelId) openMessage(channelId, message);
  });
  return {
    allMessages: [...answered.values(), ...messages],
    answeredElsewhere: (message) => {
      const answeredId = replyParentIdOf(message);
      return answeredId && !listed.has(answeredId) ? { onJumpToReply: open } : undefined;
    },
  };
}
