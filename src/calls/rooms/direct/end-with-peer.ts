// A direct call ends for both sides: by a message through the room, or after one side has been alone for too long.
import { type Room, RoomEvent } from 'livekit-client';
import type { Release } from '#src/core/contracts/release.ts';
import { onRoomEvents } from '../room-events.ts';

/** Other apps use the same topic. */
const HANGUP_TOPIC = 'sarvik.dm-call.hangup';
const ALONE_MS = 60_000;

/** Calls back when the other person has hung up, or hasn't joined or returned in time. */
export function watchPeerLeaving(room: Room, onEnd: () => void): Release {
  let timer: ReturnType<typeof setTimeout> | undefined;
  const check = () => {
    clearTimeout(timer);
    timer = undefined;
    // During a reconnect, being alone doesn't count.
    if (room.state === 'connected' && room.remoteParticipants.size === 0) timer = setTimeout(onEnd, ALONE_MS);
  };
  const onData = (_: Uint8Array, sender?: unknown, _kind?: unknown, topic?: string) => {
    if (sender && topic === HANGUP_TOPIC) onEnd();
  };
  const changes = [
    RoomEvent.ConnectionStateChanged,
    RoomEvent.ParticipantConnected,
    RoomEvent.ParticipantDisconnected,
  ] as const;
  const unsubscribe = onRoomEvents(room, changes, check);
  room.on(RoomEvent.DataReceived, onData);
  check();
  return () => {
    clearTimeout(timer);
    unsubscribe();
    room.off(RoomEvent.DataReceived, onData);
  };
}

export function sendHangUp({ localParticipant, state }: Room): void {
  if (state !== 'connected') return;
  const word = new TextEncoder().encode('hangup');
  // A signal is sent as well.
  localParticipant.publishData(word, { reliable: true, topic: HANGUP_TOPIC }).catch(() => {});
}
