import { ConnectionState, type Room, RoomEvent } from 'livekit-client';
import type { Release } from '#src/core/contracts/release.ts';
import { isPushToTalkOn } from '../../controls/push-to-talk.ts';

/** In a direct call, both people want to talk immediately. */
export function unmuteOnJoin(room: Room): Release {
  if (isPushToTalkOn()) return () => {};
  const unmute = async () => {
    if (!room.canPlaybackAudio) await room.startAudio().catch(() => {}); // Playback starts with the next press.
    await room.localParticipant
      .setMicrophoneEnabled(true)
      .catch((error: unknown) => console.warn('voice: could not unmute on join', error));
  };
  const onConnected = () => void unmute();
  if (room.state === ConnectionState.Connected) onConnected();
  else room.once(RoomEvent.Connected, onConnected);
  return () => void room.off(RoomEvent.Connected, onConnected);
}
