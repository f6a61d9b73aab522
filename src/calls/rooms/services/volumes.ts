// How loud each person is here: as chosen on this device, and as the channel's rights want it.
import { type Room, RoomEvent, Track } from 'livekit-client';
import { useEffect } from 'react';
import type { Release } from '#src/core/contracts/release.ts';
import { screenShareVolume, subscribeVolumeChanges, userVolume } from '#src/core/voice-preferences.ts';
import { useCallIdentityResolver } from '../../context.ts';
import {
  isPrioritySpeaker,
  setPrioritySpeaking,
  subscribeVoicePermissions,
  voiceVolumeFactor,
} from '../../signals/permission-resolver.ts';
import type { CallIdentityResolver } from '../../types.ts';
import { onRoomEvents } from '../room-events.ts';
import { useMediaRoom } from '../room-state.ts';

export function ParticipantVolumes(): null {
  const room = useMediaRoom();
  const resolve = useCallIdentityResolver();
  useEffect(() => keepVolumes(room, resolve), [room, resolve]);
  useEffect(() => duckBehindPriority(room, resolve), [room, resolve]);
  return null;
}

function keepVolumes(room: Room, resolve: CallIdentityResolver): Release {
  const apply = () => {
    for (const participant of room.remoteParticipants.values()) {
      const { pubkey } = resolve(participant.identity);
      const factor = voiceVolumeFactor(pubkey);
      participant.setVolume(factor * userVolume(pubkey), Track.Source.Microphone);
      participant.setVolume(factor * screenShareVolume(pubkey), Track.Source.ScreenShareAudio);
    }
  };
  apply();
  const releases = [
    onRoomEvents(room, [RoomEvent.Connected, RoomEvent.ParticipantConnected], apply),
    subscribeVolumeChanges(apply),
    subscribeVoicePermissions(apply),
  ];
  return () => {
    for (const release of releases) release();
  };
}

/** While a priority speaker talks, all others are quieter. */
function duckBehindPriority(room: Room, resolve: CallIdentityResolver): Release {
  const look = () =>
    setPrioritySpeaking(
      room.activeSpeakers.some(({ identity, isLocal }) => !isLocal && isPrioritySpeaker(resolve(identity).pubkey)),
    );
  look();
  const releases = [onRoomEvents(room, [RoomEvent.ActiveSpeakersChanged], look), subscribeVoicePermissions(look)];
  return () => {
    for (const release of releases) release();
    setPrioritySpeaking(false);
  };
}
