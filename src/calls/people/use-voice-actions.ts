import { ArrowRightLeft, Headphones, HeadphoneOff, Mic, MicOff, PhoneOff } from 'lucide-react';
import { useMemo } from 'react';
import type { ChannelId, Pubkey } from '#src/core/contracts/ids.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { toast } from '#src/shell/ui/toasts/toast.ts';
import type { ModerationAction } from '#src/chat/timeline/panels/moderation/types.ts';
import type { Community, CommunityChannel } from '#src/community/protocol/types.ts';
import { buildCommunityChannelList } from '#src/community/sync/channels/build-channel-list.ts';
import { useControlState } from '#src/community/sync/control/use-control-state.ts';
import type { VoiceVerb } from '../signals/directives.ts';
import type { VoiceRoster } from '../signals/presence.ts';
import { useVoiceModeration } from '../signals/use-voice-moderation.ts';

const MESSAGES = messageDescriptorMap({
  mute: { id: 'persistentVoiceRoom.directive.mute', defaultMessage: 'Server mute' },
  unmute: { id: 'persistentVoiceRoom.directive.unmute', defaultMessage: 'Remove server mute' },
  deafen: { id: 'persistentVoiceRoom.directive.deafen', defaultMessage: 'Server deafen' },
  undeafen: { id: 'persistentVoiceRoom.directive.undeafen', defaultMessage: 'Remove server deafen' },
  move: { id: 'persistentVoiceRoom.directive.moveTo', defaultMessage: 'Move to #{channel}' },
  disconnect: { id: 'persistentVoiceRoom.directive.disconnect', defaultMessage: 'Disconnect from call' },
  failed: {
    id: 'persistentVoiceRoom.directive.failed',
    defaultMessage: "Couldn't reach the relays. Try again.",
  },
});

const ICONS = {
  mute: MicOff,
  unmute: Mic,
  deafen: HeadphoneOff,
  undeafen: Headphones,
  move: ArrowRightLeft,
  disconnect: PhoneOff,
} as const;

/** The moderation actions that the user may take against each member in the channel's call. */
export function useVoiceActions(
  community: Community | undefined,
  channel: CommunityChannel | undefined,
  { otherTransport, present }: Pick<VoiceRoster, 'otherTransport' | 'present'>,
): (author: Pubkey) => readonly ModerationAction[] {
  const { formatMessage } = useAppIntl();
  const { data: state } = useControlState(community, false);
  const { may, send } = useVoiceModeration(community, channel);
  const places = useMemo(() => {
    if (!community || !channel) return [];
    const channels = buildCommunityChannelList(community, state);
    return channels.filter(({ idHex, view }) => view === 'voice' && idHex !== channel.idHex);
  }, [community, channel, state]);

  return (author) => {
    const isAuthor = (each: { readonly author: Pubkey }) => each.author === author;
    const member = present.find(isAuthor) ?? otherTransport.find(isAuthor);
    if (!member) return [];
    const order = (verb: VoiceVerb, to?: Pick<CommunityChannel, 'idHex' | 'name'>): ModerationAction => ({
      id: `voice-${verb}${to ? `-${to.idHex}` : ''}`,
      label: formatMessage(MESSAGES[verb], to && { channel: to.name }),
      icon: ICONS[verb],
      destructive: verb === 'disconnect',
      onSelect: () => void give(verb, to?.idHex),
    });
    const give = async (verb: VoiceVerb, to?: ChannelId) => {
      if (!(await send(author, verb, to))) toast({ title: formatMessage(MESSAGES.failed), variant: 'destructive' });
    };
    return [
      ...(may(author, 'mute') ? [order(member.serverMuted ? 'unmute' : 'mute')] : []),
      ...(may(author, 'deafen') ? [order(member.serverDeafened ? 'undeafen' : 'deafen')] : []),
      ...(may(author, 'move') ? [...places.map((place) => order('move', place)), order('disconnect')] : []),
    ];
  };
}
