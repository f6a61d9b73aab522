import { ConnectionState, type Room, RoomEvent } from 'livekit-client';
import type { Release } from '#src/core/contracts/release.ts';
import { deviceIdToApply, speakerSinkOptions } from '#src/core/voice-preferences.ts';
import { onRoomEvents } from '../rooms/room-events.ts';

/** The audio context that a room uses for playback and measurements. A room gets a new one after a reconnect. */
export const roomAudioContext = (room: Room): AudioContext | undefined => room['audioContext'];

/** Plays the room's sound on the speaker that the user has chosen. */
export function applyPreferredAudioOutput(room: Room): Release {
  let seen: AudioContext | undefined;
  const apply = () => {
    const context = roomAudioContext(room);
    if (!context || !('setSinkId' in context)) return;
    const isNew = context !== seen;
    seen = context;
    const deviceId = isNew
      ? speakerSinkOptions()?.deviceId
      : deviceIdToApply('audiooutput', room.getActiveDevice('audiooutput') ?? '');
    if (deviceId) room.switchActiveDevice('audiooutput', deviceId).catch(() => {}); // Tried again at the next event.
  };
  apply();
  return onRoomEvents(room, [RoomEvent.Connected, RoomEvent.Reconnected, RoomEvent.AudioPlaybackStatusChanged], apply);
}

const LONGEST_WAIT_MS = 10_000;

/** Browsers suspend audio until the first press, and phones during another call. This resumes it. */
export function keepAudioContextRunning(room: Room): Release {
  const stopped = new AbortController();
  let watched: AudioContext | undefined;
  let retry: ReturnType<typeof setTimeout> | undefined;
  let tries = 0;
  const check = () => {
    const context = roomAudioContext(room);
    if (context !== watched) {
      watched?.removeEventListener('statechange', check);
      context?.addEventListener('statechange', check);
      watched = context;
    }
    clearTimeout(retry);
    const isHeldUp = context?.state === 'suspended' || context?.state === 'interrupted';
    if (!isHeldUp || room.state !== ConnectionState.Connected) {
      tries = 0;
      return;
    }
    context.resume().catch(() => {}); // Fails until the user has pressed something.
    retry = setTimeout(check, Math.min(1_000 * 2 ** tries++, LONGEST_WAIT_MS));
  };
  check();
  const stopListening = onRoomEvents(room, [RoomEvent.Connected, RoomEvent.Reconnected], check);
  document.addEventListener('visibilitychange', check, { signal: stopped.signal });
  addEventListener('pointerdown', check, { capture: true, signal: stopped.signal });
  return () => {
    stopListening();
    stopped.abort();
    clearTimeout(retry);
    watched?.removeEventListener('statechange', check);
  };
}
