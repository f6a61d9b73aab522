// What members can be denied in single channels, beside seeing them and writing there.
import type { ChannelId, Pubkey } from '#src/core/contracts/ids.ts';
import { CHAT_MESSAGE_KIND, COMMENT_KIND, REACTION_KIND } from '#src/core/nostr/kinds.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { translate } from '#src/i18n/translate.ts';
import { hasChannelPermission } from '#src/community/protocol/roster/may-send-in-channel.ts';
import { PERMISSIONS } from '#src/community/protocol/roster/permissions.ts';
import type { ChannelSendInput, ControlState } from '#src/community/protocol/types.ts';
import { sentKindOf } from './build-channel-rumor.ts';
import type { ChannelSender } from './channel-sender.ts';

const TEXTS = messageDescriptorMap({
  reply: { id: 'useChannel.cantReply', defaultMessage: "You can't reply in threads in this channel." },
  attach: { id: 'useChannel.cantAttach', defaultMessage: "You can't attach files in this channel." },
  react: { id: 'useChannel.cantReact', defaultMessage: "You can't react to messages in this channel." },
});
type ChannelAct = keyof typeof TEXTS;
const PERMISSION_FOR: Readonly<Record<ChannelAct, bigint>> = {
  reply: PERMISSIONS.SEND_IN_THREADS,
  attach: PERMISSIONS.ATTACH_FILES,
  react: PERMISSIONS.ADD_REACTIONS,
};

/** Why the member may not do this in the channel. Without ranked roles, everyone may. */
export function denialOf(
  state: ControlState | undefined,
  channelId: ChannelId,
  member: Pubkey,
  act: ChannelAct,
): string | undefined {
  if (state?.roster.everyone === undefined) return undefined;
  return hasChannelPermission(state, channelId, member, PERMISSION_FOR[act]) ? undefined : translate(TEXTS[act]);
}

/** Throws with the reason if the message may not be sent, although the member may write. */
export function requireAllowed({ channel, state, user }: ChannelSender, input: ChannelSendInput): void {
  const kind = sentKindOf(input);
  const acts = {
    reply: kind === COMMENT_KIND,
    attach: (kind === CHAT_MESSAGE_KIND || kind === COMMENT_KIND) && input.extraTags?.some(isAttachment),
    react: kind === REACTION_KIND,
  };
  for (const act of ['reply', 'attach', 'react'] as const) {
    const denial = acts[act] && denialOf(state, channel.idHex, user.pubkey, act);
    if (denial) throw new Error(denial);
  }
}

/** Media that a text only links to have a tag too, but just with their address and type. */
const isAttachment = ([name, ...entries]: readonly string[]): boolean =>
  name === 'imeta' && entries.some((entry) => !/^(url|m) /.test(entry));
