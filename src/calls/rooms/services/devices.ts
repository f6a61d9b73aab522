// Applies the user's choice of devices, even during a call.
import { ConnectionState, type LocalTrackPublication, type Room, RoomEvent, Track } from 'livekit-client';
import type { Release } from '#src/core/contracts/release.ts';
import { deviceIdToApply, loadVoiceProcessing, subscribeDeviceChoice } from '#src/core/voice-preferences.ts';
import { applyRnnoise } from '../../audio/rnnoise.ts';
import { onRoomEvents } from '../room-events.ts';

export function followDeviceChoice(room: Room): Release {
  const follow = (kind: MediaDeviceKind) => {
    if (room.state !== ConnectionState.Connected) return;
    const deviceId = deviceIdToApply(kind, room.getActiveDevice(kind) ?? '');
    if (deviceId) room.switchActiveDevice(kind, deviceId).catch(() => {}); // The room keeps using the previous device.
  };
  const followMicrophone = () => follow('audioinput');
  followMicrophone();
  const stopListening = onRoomEvents(room, [RoomEvent.Connected, RoomEvent.Reconnected], followMicrophone);
  const stopFollowing = subscribeDeviceChoice(follow);
  return () => {
    stopListening();
    stopFollowing();
  };
}

/** Adds the chosen noise filter to every newly opened microphone. */
export function suppressNoise(room: Room): Release {
  const filter = (publication?: LocalTrackPublication) => {
    if (publication?.source === Track.Source.Microphone) {
      void applyRnnoise(publication.track, loadVoiceProcessing().rnnoise);
    }
  };
  filter(room.localParticipant.getTrackPublication(Track.Source.Microphone));
  room.on(RoomEvent.LocalTrackPublished, filter);
  return () => void room.off(RoomEvent.LocalTrackPublished, filter);
}
