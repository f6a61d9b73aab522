import type { Room, RoomEventCallbacks } from 'livekit-client';
import type { Release } from '#src/core/contracts/release.ts';

export function onRoomEvents(room: Room, events: readonly (keyof RoomEventCallbacks)[], act: () => void): Release {
  for (const event of events) room.on(event, act);
  return () => {
    for (const event of events) room.off(event, act);
  };
}
