import { Suspense } from 'react';
import { MAIN_CHANNEL_ID } from '#src/core/config/build-config.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { useIsCoarsePointer } from '#src/shell/gestures/use-media-query.ts';
import { lazyPart } from '#src/shell/ui/lazy-part.tsx';
import type { ChatComposerProps } from '#src/chat/composer/chat-composer.tsx';
import { everyoneCanSend } from '#src/community/protocol/roster/channel-permissions.ts';
import type { CommunityChannel } from '#src/community/protocol/types.ts';
import { useSendChannelMessage } from '#src/community/sync/send/use-send-channel-message.ts';
import { type CommunityPage, useCommunityPage } from '#src/community/sync/view/community-page.ts';
import { outgoingTags } from './outgoing-tags.ts';

/** People read first. Its place is kept meanwhile. */
export const ChatComposer = lazyPart(async () => (await import('#src/chat/composer/chat-composer.tsx')).ChatComposer);
export const ComposerPlace = () => <div className="composer-box h-11 touch:h-13" />;

const MESSAGES = messageDescriptorMap({
  chat: { id: 'ostrel.chat', defaultMessage: 'Chat' },
  paused: { id: 'tavrinePage.composer.paused', defaultMessage: 'This community is paused' },
  signIn: { id: 'tavrinePage.composer.signIn', defaultMessage: 'Sign in to send' },
  privateRestricted: {
    id: 'tavrinePage.composer.placeholderPrivateRestricted',
    defaultMessage: 'Message #{channel} · Private, only some members can post',
  },
  private: { id: 'tavrinePage.composer.placeholderPrivate', defaultMessage: 'Message #{channel} · Private' },
  restricted: {
    id: 'tavrinePage.composer.placeholderRestricted',
    defaultMessage: 'Message #{channel} · Only some members can post',
  },
  pausedRefusal: {
    id: 'tavrinePage.paused.cantSend',
    defaultMessage: 'This community is paused. A moderator must resume it before anyone can post.',
  },
  open: { id: 'tavrinePage.composer.placeholder', defaultMessage: 'Message #{channel}' },
});

export interface ChannelComposerProps extends Pick<
  ChatComposerProps,
  | 'canMentionEveryone'
  | 'canSend'
  | 'mentionRoles'
  | 'onCancelReply'
  | 'onEditLast'
  | 'onJumpToReply'
  | 'onTyping'
  | 'replyTo'
> {
  readonly channel: CommunityChannel;
  /** The message is about to stand in the conversation. */
  readonly onSend: () => void;
  /** The message is on its way. */
  readonly onSent: () => void;
}

/** The composer of the chat, as an encrypted channel needs it. */
export function ChannelComposer({ channel, onSend, onSent, ...props }: ChannelComposerProps) {
  const { formatMessage } = useAppIntl();
  const page = useCommunityPage();
  const { mutateAsync } = useSendChannelMessage(page.community, channel);
  const isTouch = useIsCoarsePointer();
  const name = channel.idHex === MAIN_CHANNEL_ID ? formatMessage(MESSAGES.chat) : channel.name;
  const isReply = props.replyTo !== undefined;
  return (
    <Suspense fallback={<ComposerPlace />}>
      <ChatComposer
        {...props}
        relayUrl="dm"
        groupId={channel.idHex}
        sealed
        placeholder={formatMessage(MESSAGES[placeholderOf(page, channel)], { channel: name })}
        mentionPubkeys={page.members}
        canSend={() => (page.pause ? formatMessage(MESSAGES.pausedRefusal) : props.canSend?.())}
        // oxlint-disable-next-line jsx-a11y/no-autofocus -- people come to a conversation to write; a phone would bring up its keyboard
        autoFocus={!isTouch}
        sendOverride={async (content, tags) => {
          onSend();
          await mutateAsync({ content, extraTags: outgoingTags(tags, isReply) });
          onSent();
        }}
      />
    </Suspense>
  );
}

function placeholderOf(
  { control, me, pause }: Pick<CommunityPage, 'control' | 'me' | 'pause'>,
  { idHex, isPrivate }: Pick<CommunityChannel, 'idHex' | 'isPrivate'>,
): keyof typeof MESSAGES {
  if (pause) return 'paused';
  if (!me) return 'signIn';
  const isRestricted = control !== undefined && !everyoneCanSend(control.roster, idHex);
  if (isPrivate) return isRestricted ? 'privateRestricted' : 'private';
  return isRestricted ? 'restricted' : 'open';
}
