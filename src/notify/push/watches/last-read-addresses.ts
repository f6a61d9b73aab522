import { dmReadKey, groupReadKey, tavrineChannelReadKey } from '#src/core/names/room-keys.ts';
import type { ReadStateMap } from '#src/accounts/read-marks/read-state-context.ts';
import type { NotificationConfig } from '../../config/types.ts';

type Rooms = Pick<NotificationConfig, 'dmFollows' | 'groups' | 'tavrine'>;

/** Up to when the user has read the room behind each watched address, in Unix seconds. */
export const lastReadAddresses = (
  { dmFollows, groups, tavrine }: Rooms,
  readState: ReadStateMap,
): ReadonlyMap<string, number> =>
  new Map([
    ...dmFollows.map((peer) => [peer, readState[dmReadKey(peer)] ?? 0] as const),
    ...groups.map(({ groupId, relay }) => [groupId, readState[groupReadKey(relay, groupId)] ?? 0] as const),
    ...tavrine.flatMap(({ channelId, streams }) =>
      streams.map(({ pk }) => [pk, readState[tavrineChannelReadKey(channelId)] ?? 0] as const),
    ),
  ]);
