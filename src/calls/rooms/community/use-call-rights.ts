import type { Room } from 'livekit-client';
import { useEffect } from 'react';
import { buildVoicePermissionResolver, type VoicePermissions } from '#src/community/protocol/rules/voice-access.ts';
import type { MemberTimeout } from '#src/community/protocol/guestbook/types.ts';
import type { CommunityChannel, ControlState } from '#src/community/protocol/types.ts';
import { every, nowMs } from '#src/core/clock.ts';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import { muteMicrophone } from '../../controls/mute-microphone.ts';
import { setVoicePermissionResolver } from '../../signals/permission-resolver.ts';
import type { VoicePresent } from '../../signals/presence.ts';
import { watchRoom } from '../room-state.ts';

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
      if (room && self) switchOff(room, resolver()(self));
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

function switchOff({ localParticipant }: Room, { speak, video }: VoicePermissions): void {
  if (!speak && localParticipant.isMicrophoneEnabled) void muteMicrophone(localParticipant);
  if (video) return;
  const ignore = () => {}; // Other members ignore it anyway.
  if (localParticipant.isCameraEnabled) localParticipant.setCameraEnabled(false).catch(ignore);
  if (localParticipant.isScreenShareEnabled) localParticipant.setScreenShareEnabled(false).catch(ignore);
}
