import { CornerDownRight } from 'lucide-react';
import type { ChannelId } from '#src/core/contracts/ids.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import type { ConversationProps, MessageExtras } from '#src/chat/conversation/types.ts';
import type { TimelineMessage } from '#src/chat/timeline/fold/types.ts';
import { useChannelNames } from '#src/community/view/channel/use-channel-names.ts';
import { useCommunityPage } from '#src/community/view/community-page.ts';
import { messageChannelId } from './topic-moves.ts';

const MESSAGES = messageDescriptorMap({
  from: { id: 'topics.movedFrom', defaultMessage: 'from {topic}' },
  original: { id: 'topics.originalMessage', defaultMessage: 'Open original message' },
});

export type ExtrasOfMessage = NonNullable<ConversationProps['messageExtras']>;

/**
 * Adds a link to the original to messages of other channels. Returns the same object for the same message, so that its
 * row isn't rendered again.
 */
export function withOrigin(channelId: ChannelId, extrasOf: ExtrasOfMessage): ExtrasOfMessage {
  const known = new WeakMap<TimelineMessage, MessageExtras>();
  return (message) => {
    const plain = extrasOf(message);
    if (messageChannelId(message) === channelId) return plain;
    let moved = known.get(message);
    if (!moved) {
      const heading = (
        <>
          <MovedFrom message={message} />
          {plain.heading}
        </>
      );
      known.set(message, (moved = { ...plain, heading, canPin: false }));
    }
    return moved;
  };
}

function MovedFrom({ message }: { readonly message: TimelineMessage }) {
  const { formatMessage } = useAppIntl();
  const nameOf = useChannelNames();
  const { channels, openMessage } = useCommunityPage();
  const channel = channels.find(({ idHex }) => idHex === messageChannelId(message));
  if (!channel) return null;
  return (
    <button
      type="button"
      data-tip={formatMessage(MESSAGES.original)}
      onClick={() => openMessage(channel.idHex, message)}
      className="flex max-w-full items-center gap-1 text-xs text-muted-foreground hover:text-foreground hover:underline touch:min-h-8"
    >
      <CornerDownRight aria-hidden className="size-3" />
      <span className="truncate">{formatMessage(MESSAGES.from, { topic: nameOf(channel) })}</span>
    </button>
  );
}
