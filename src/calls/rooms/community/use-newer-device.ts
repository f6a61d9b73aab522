import type { Room } from 'livekit-client';
import { useEffect, useEffectEvent, useRef } from 'react';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { translate } from '#src/i18n/translate.ts';
import { toast } from '#src/shell/ui/toasts/toast.ts';
import type { MediaIdentity } from '../../types.ts';
import { type RoomParticipant, roomState, watchRoom } from '../room-state.ts';

const MESSAGES = messageDescriptorMap({
  title: { id: 'persistentVoiceRoom.newerDevice.title', defaultMessage: 'You joined this call somewhere else' },
  description: {
    id: 'persistentVoiceRoom.newerDevice.description',
    defaultMessage: 'The call goes on there. This device has left it.',
  },
});

/**
 * An account takes part with one connection only, because others know it by the connection that it has announced last.
 * Of two, the older one leaves. `announced` is the connection that others currently know.
 */
export function useNewerDevice(
  room: Room | undefined,
  announced: MediaIdentity | undefined,
  onLeave: () => void,
): void {
  const hasLeft = useRef(false);
  const check = useEffectEvent(() => {
    if (!room || hasLeft.current || !isReplaced(roomState(room).participants, announced)) return;
    hasLeft.current = true;
    toast({ title: translate(MESSAGES.title), description: translate(MESSAGES.description) });
    onLeave();
  });
  useEffect(() => check(), [room, announced]);
  useEffect(() => (room ? watchRoom(room, () => check()) : undefined), [room]);
}

type Connection = Pick<RoomParticipant, 'identity' | 'isLocal' | 'joinedMs'>;

/** Whether the announced connection belongs to another device and is newer. */
export function isReplaced(connections: readonly Connection[], announced: MediaIdentity | undefined): boolean {
  const own = connections.find(({ isLocal }) => isLocal);
  const other = connections.find(({ identity, isLocal }) => !isLocal && identity === announced);
  if (own?.joinedMs === undefined || other?.joinedMs === undefined) return false;
  // The server's clock has a resolution of one second, so ties are decided by identity.
  return own.joinedMs < other.joinedMs || (own.joinedMs === other.joinedMs && own.identity < other.identity);
}
