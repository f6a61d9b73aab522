import type { ConversationProps } from '#src/chat/conversation/types.ts';
import type { ConversationMessageProps } from '#src/chat/conversation/conversation-message.tsx';
import { useSteady } from '#src/chat/conversation/use-steady.ts';
import { replyParentIdOf } from '#src/chat/timeline/fold/message-references.ts';
import type { TimelineMessage } from '#src/chat/timeline/fold/types.ts';
import { useChannelReplyParents } from '#src/community/view/channel/use-channel-reply-parents.ts';
import { useCommunityPage } from '#src/community/view/community-page.ts';
import { messageChannelId } from '../topics/topic-moves.ts';

/** A dialog can hold an answer without its question. That shows above the answer, and leads to where it was said. */
export function useAnsweredElsewhere(messages: readonly TimelineMessage[]): Pick<ConversationProps, 'allMessages'> & {
  /** What differs of such an answer. */
  readonly answeredElsewhere: (message: TimelineMessage) => Partial<ConversationMessageProps> | undefined;
} {
  const { channels, community, openMessage } = useCommunityPage();
  const listed = new Set(messages.map(({ id }) => id));
  const answered = useChannelReplyParents(community, channels, messages, listed);
  const open = useSteady((id: string) => {
    // One that this device lacks is found near its answer.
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
