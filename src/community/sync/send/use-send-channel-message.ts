import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { translate } from '#src/i18n/translate.ts';
import { useCurrentUser } from '#src/accounts/login/current-user.ts';
import { useSteady } from '#src/chat/conversation/use-steady.ts';
import type { ChannelSendInput, Community, CommunityChannel } from '#src/community/protocol/types.ts';
import { sendChannelMessage, type SentMessage } from './send-channel-message.ts';
import { useChannelSender } from './use-channel-sender.ts';

const TEXTS = messageDescriptorMap({
  signIn: { id: 'useChannel.signInToSend', defaultMessage: 'Sign in to send a message.' },
  noChannel: { id: 'useChannel.noChannel', defaultMessage: 'No channel selected.' },
});

type SendMessage = (input: ChannelSendInput) => Promise<SentMessage>;

/**
 * For composers, which keep their draft until this resolves: as soon as the message is in the outbox, without waiting
 * for its signature.
 */
export const sendFromComposer = (send: SendMessage, input: ChannelSendInput): Promise<void> =>
  new Promise((resolve, reject) => {
    send({ ...input, onKept: resolve }).then(() => resolve(), reject);
  });

/**
 * Sends to this channel even if another one has been opened meanwhile. Rejects only with a message for the user; the
 * caller keeps the text.
 */
export function useSendChannelMessage(
  community: Community | undefined,
  channel: CommunityChannel | undefined,
): SendMessage {
  const sender = useChannelSender(community, channel);
  const isSignedIn = useCurrentUser().user !== undefined;
  return useSteady(async (input) => {
    if (!sender) throw new Error(translate(isSignedIn ? TEXTS.noChannel : TEXTS.signIn));
    return sendChannelMessage(sender, input);
  }, channel?.idHex);
}
