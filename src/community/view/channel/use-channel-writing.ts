import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import type { ConversationWriting } from '#src/chat/conversation/types.ts';
import { everyoneCanSend } from '#src/community/protocol/roster/channel-permissions.ts';
import { messageExpirationSeconds } from '#src/community/protocol/rules/message-lifetime.ts';
import type { CommunityChannel } from '#src/community/protocol/types.ts';
import { sendFromComposer, useSendChannelMessage } from '#src/community/sync/send/use-send-channel-message.ts';
import { type CommunityPage, useCommunityPage } from '../community-page.ts';
import { outgoingTags } from './outgoing-tags.ts';
import { useChannelNames } from './use-channel-names.ts';

const MESSAGES = messageDescriptorMap({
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

/** The composer settings for an encrypted channel; `undefined` until the channel's keys are loaded. */
export function useChannelWriting(
  channel: CommunityChannel | undefined,
  onTyping: () => void,
  fileRefusal?: string,
): ConversationWriting | undefined {
  const { formatMessage } = useAppIntl();
  const nameOf = useChannelNames();
  const page = useCommunityPage();
  const send = useSendChannelMessage(page.community, channel);
  if (!channel) return undefined;
  const name = nameOf(channel);
  return {
    groupId: channel.idHex,
    placeholder: formatMessage(MESSAGES[placeholderOf(page, channel)], { channel: name }),
    mentionPubkeys: page.members,
    bots: { pubkeys: page.members, relays: page.community?.relays },
    attachments: {
      isEncrypted: true,
      lifetimeSecs: messageExpirationSeconds(page.control?.metadata),
      refusal: fileRefusal,
    },
    canSend: () => (page.pause ? formatMessage(MESSAGES.pausedRefusal) : undefined),
    onTyping,
    shareAs: { label: [page.name, `#${name}`].filter(Boolean).join(' ') },
    send: (content, tags, replyTo) =>
      sendFromComposer(send, { content, extraTags: outgoingTags(tags, replyTo !== undefined) }),
  };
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
