import type { Room } from 'livekit-client';
import { useEffect, useEffectEvent } from 'react';
import { useCurrentUser } from '#src/accounts/login/current-user.ts';
import type { Community, CommunityChannel, ControlState } from '#src/community/protocol/types.ts';
import { buildCommunityChannelList } from '#src/community/sync/channels/build-channel-list.ts';
import { avBrokersOf, firstReachableVoiceBroker } from '#src/core/voice/brokers.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { translate } from '#src/i18n/translate.ts';
import { toast } from '#src/shell/ui/toasts/toast.ts';
import { useCall } from '../../context.ts';
import { muteMicrophone } from '../../controls/mute-microphone.ts';
import type { VoiceDirective } from '../../signals/directives.ts';
import { onVoiceDirective } from '../../signals/voice-events.ts';

/** Why a member can't speak, also when they try later. */
export const SILENCED_BY_MODERATOR = messageDescriptorMap({
  muted: { id: 'persistentVoiceRoom.directive.muted', defaultMessage: 'A moderator muted you' },
  deafened: { id: 'persistentVoiceRoom.directive.deafened', defaultMessage: 'A moderator deafened you' },
});
const MESSAGES = messageDescriptorMap({
  disconnected: {
    id: 'persistentVoiceRoom.directive.disconnected',
    defaultMessage: 'A moderator disconnected you from the call',
  },
  moved: { id: 'persistentVoiceRoom.directive.moved', defaultMessage: 'A moderator moved you to #{channel}' },
});

interface CallUnderOrders {
  readonly community: Community;
  readonly channel: CommunityChannel;
  readonly control: ControlState | undefined;
  readonly room: Room | undefined;
  readonly onLeave: () => void;
}

/** Carries out moderators' orders that concern this member. */
export function useVoiceOrders({ channel, community, control, onLeave, room }: CallUnderOrders): void {
  const self = useCurrentUser().user?.pubkey;
  const { joinTavrineCall } = useCall();
  const leave = () => {
    toast({ title: translate(MESSAGES.disconnected) });
    onLeave();
  };
  const move = async (to: string | undefined, signal: AbortSignal) => {
    const target = buildCommunityChannelList(community, control).find(
      ({ idHex, view }) => idHex === to && view === 'voice',
    );
    const brokers = avBrokersOf(control?.metadata);
    const broker = target && (await firstReachableVoiceBroker(target.voice.room.pk, brokers, signal));
    if (signal.aborted) return; // If the user has left meanwhile, they aren't moved.
    if (!target || !broker) return leave();
    toast({ title: translate(MESSAGES.moved, { channel: target.name }) });
    joinTavrineCall({ community, channel: target, broker });
  };
  const obey = useEffectEvent(({ target, to, verb }: VoiceDirective, signal: AbortSignal) => {
    if (target !== self) return;
    if (verb === 'disconnect') leave();
    else if (verb === 'move') void move(to, signal);
    else if (verb === 'mute' || verb === 'deafen') {
      if (room) void muteMicrophone(room.localParticipant);
      toast({ title: translate(SILENCED_BY_MODERATOR[verb === 'mute' ? 'muted' : 'deafened']) });
    }
  });
  const { pk } = channel.current.group;
  useEffect(() => {
    if (!self) return undefined;
    const gone = new AbortController();
    const stop = onVoiceDirective(pk, (directive) => obey(directive, gone.signal));
    return () => {
      stop();
      gone.abort();
    };
  }, [pk, self]);
}
