// A call between two people ends for both: with a word through the room, or when one has been alone for too long.
import { type Room, RoomEvent } from 'livekit-client';
import type { Release } from '#src/core/contracts/release.ts';
import { onRoomEvents } from '../room-events.ts';

/** Other programs use the same topic. */
const HANGUP_TOPIC = 'sarvik.dm-call.hangup';
const ALONE_MS = 60_000;

/** Calls back when the other one has hung up, or doesn't come, or doesn't come back. */
export function watchPeerLeaving(room: Room, onOver: () => void): Release {
  let timer: ReturnType<typeof setTimeout> | undefined;
  const look = () => {
    clearTimeout(timer);
    timer = undefined;
    // Who has lost the connection is not alone, but looking for the way back.
    if (room.state === 'connected' && room.remoteParticipants.size === 0) timer = setTimeout(onOver, ALONE_MS);
  };
  const onData = (_: Uint8Array, sender?: unknown, _kind?: unknown, topic?: string) => {
    if (sender && topic === HANGUP_TOPIC) onOver();
  };
  const changes = [
    RoomEvent.ConnectionStateChanged,
    RoomEvent.ParticipantConnected,
    RoomEvent.ParticipantDisconnected,
  ] as const;
  const stopLooking = onRoomEvents(room, changes, look);
  room.on(RoomEvent.DataReceived, onData);
  look();
  return () => {
    clearTimeout(timer);
    stopLooking();
    room.off(RoomEvent.DataReceived, onData);
  };
}

export function tellHangUp({ localParticipant, state }: Room): void {
  if (state !== 'connected') return;
  const word = new TextEncoder().encode('hangup');
  localParticipant.publishData(word, { reliable: true, topic: HANGUP_TOPIC }).catch(() => {}); // A signal says it too.
}
