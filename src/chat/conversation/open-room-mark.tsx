import { useEffect } from 'react';
import { dmReadKey, groupRoomKey, tavrineChannelReadKey, threadRoomKey } from '#src/core/names/room-keys.ts';
import { openRoom } from '#src/core/wire/active-rooms.ts';
import { useIsCovered } from '#src/shell/gestures/covers.ts';
import type { AppRoute } from '#src/shell/routes/route-path.ts';

/** Suppresses notifications for the open conversation. */
export function OpenRoomMark({ room }: { readonly room: AppRoute }) {
  const isCovered = useIsCovered();
  const key = isCovered ? undefined : roomKeyOf(room);
  useEffect(() => (key ? openRoom(key) : undefined), [key]);
  return null;
}

function roomKeyOf(room: AppRoute): string | undefined {
  if (room.kind === 'dm') return room.peer && dmReadKey(room.peer);
  const key =
    room.kind === 'nip29'
      ? room.groupId && groupRoomKey(room.relayUrl, room.groupId)
      : room.channelId && tavrineChannelReadKey(room.channelId);
  return key && room.threadRoot ? threadRoomKey(key, room.threadRoot) : key;
}
