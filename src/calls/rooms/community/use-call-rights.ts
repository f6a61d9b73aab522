import type { Room } from 'livekit-client';
import { useEffect } from 'react';
import { buildVoicePermissionResolver, type VoicePermissions } from '#src/community/protocol/rules/voice-access.ts';
import type { MemberTimeout } from '#src/community/protocol/guestbook/types.ts';
import type { CommunityChannel, ControlState } from '#src/community/protocol/types.ts';
import { every, nowMs } from '#src/core/clock.ts';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import { type MessageDescriptor, messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { translate } from '#src/i18n/translate.ts';
import { toast } from '#src/shell/ui/toasts/toast.ts';
import { muteMicrophone } from '../../controls/mute-microphone.ts';
import { setVoicePermissionResolver } from '../../signals/permission-resolver.ts';
import type { VoicePresent } from '../../signals/presence.ts';
import { watchRoom } from '../room-state.ts';
import { SILENCED_BY_MODERATOR } from './use-voice-orders.ts';

const MESSAGES = messageDescriptorMap({
  cantSpeak: { id: 'persistentVoiceRoom.cantSpeak', defaultMessage: "You can't speak in this call." },
  cantShowVideo: {
    id: 'persistentVoiceRoom.cantShowVideo',
    defaultMessage: "You can't share your camera or screen in this call.",
  },
});

/** Time-outs expire without an event, so permissions are checked regularly. */
const CHECK_MS = 15_000;

interface CallRights {
  readonly control: ControlState | undefined;
  readonly channel: CommunityChannel;
  readonly timeouts: ReadonlyMap<Pubkey, MemberTimeout> | undefined;
  readonly present: readonly VoicePresent[];
  readonly self: Pubkey | undefined;
}

/** Applies the members' permissions to the call, and turns off whatever this member isn't allowed to send. */
export function useCallRights(room: Room | undefined, { channel, control, present, self, timeouts }: CallRights): void {
  const { idHex, isPrivate } = channel;
  useEffect(() => {
    const resolver = () => buildVoicePermissionResolver(control, idHex, isPrivate, timeouts, present, self, nowMs());
    const enforce = () => {
      if (room && self) switchOff(room, resolver()(self), reasonForMute(present, self));
    };
    const check = () => {
      setVoicePermissionResolver(resolver());
      enforce();
    };
    check();
    const releases = [every(CHECK_MS, check), room && watchRoom(room, enforce)];
    return () => {
      for (const release of releases) release?.();
    };
  }, [room, control, idHex, isPrivate, timeouts, present, self]);
  useEffect(() => () => setVoicePermissionResolver(undefined), []);
}

/** The same text as when the moderator acted, so that the two notices become one. */
function reasonForMute(present: readonly VoicePresent[], self: Pubkey): MessageDescriptor {
  const own = present.find(({ author }) => author === self);
  if (own?.serverDeafened) return SILENCED_BY_MODERATOR.deafened;
  return own?.serverMuted ? SILENCED_BY_MODERATOR.muted : MESSAGES.cantSpeak;
}

/** Also tells the user why, because the buttons for the devices stay available. */
function switchOff(
  { localParticipant }: Room,
  { connect, speak, video }: VoicePermissions,
  whyMuted: MessageDescriptor,
): void {
  const { isCameraEnabled, isMicrophoneEnabled, isScreenShareEnabled } = localParticipant;
  // Members who may no longer join are told so when they leave the call in a moment.
  const explain = (reason: MessageDescriptor) => connect !== false && toast({ title: translate(reason) });
  if (!speak && isMicrophoneEnabled) {
    explain(whyMuted);
    void muteMicrophone(localParticipant);
  }
  if (video || !(isCameraEnabled || isScreenShareEnabled)) return;
  explain(MESSAGES.cantShowVideo);
  const ignore = () => {}; // Other members ignore it anyway.
  if (isCameraEnabled) localParticipant.setCameraEnabled(false).catch(ignore);
  if (isScreenShareEnabled) localParticipant.setScreenShareEnabled(false).catch(ignore);
}
