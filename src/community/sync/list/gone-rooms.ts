// Notification levels and followed topics of communities that the user has left, and of deleted channels. They are
// removed, because synced settings have little space.
import { useEffect, useEffectEvent } from 'react';
import { withRooms } from '#src/accounts/settings/sync/fitting-rooms.ts';
import type { AppConfig } from '#src/core/config/app-config.ts';
import { useAppContext } from '#src/core/config/app-context.ts';
import { parseCommunityId } from '#src/core/contracts/ids.ts';
import { loadFoldedControlState } from '../control/fold-control.ts';
import { liveCommunityEntries, removedCommunityIds } from './live-entries.ts';
import type { CommunityList } from './types.ts';
import { useCommunityList } from './use-community-list.ts';

/** Levels have the key `t2:community` or `t2:community::channel`, topics `community:channel`. */
const ROOM = /^(?:t2:)?([0-9a-f]{64})(?:::?([0-9a-f]{64}))?$/;

/** Only removes what this device knows to be gone: a new device knows neither list yet. */
export function GoneRooms(): null {
  const { updateConfig } = useAppContext();
  const { data } = useCommunityList();
  // Set when all relays have answered, so a community that was joined again isn't taken for one that was left.
  const list = data?.repairPending === false ? data.list : undefined;
  const remove = useEffectEvent(async (read: CommunityList) => {
    const isGone = await findGoneRooms(read);
    updateConfig((config) => withoutGoneRooms(config, isGone));
  });
  useEffect(() => {
    if (list) void remove(list);
  }, [list]);
  return null;
}

export function withoutGoneRooms(config: AppConfig, isGone: (room: string) => boolean): AppConfig {
  const next = withRooms(config, (room) => !isGone(room));
  return JSON.stringify(next) === JSON.stringify(config) ? config : next;
}

export async function findGoneRooms(list: CommunityList): Promise<(room: string) => boolean> {
  // Kicked members may return.
  const left = new Set(
    removedCommunityIds({ ...list, tombstones: list.tombstones.filter(({ removed_by }) => !removed_by) }),
  );
  const deleted = new Set<string>();
  for (const { community_id } of liveCommunityEntries(list)) {
    const id = parseCommunityId(community_id);
    const state = id && (await loadFoldedControlState(id));
    if (!state || state.incomplete.size > 0) continue;
    for (const [channelId, channel] of state.channels) if (channel.deleted) deleted.add(`${id}:${channelId}`);
  }
  return (room) => {
    const [, communityId = '', channelId = ''] = ROOM.exec(room) ?? [];
    return left.has(communityId) || deleted.has(`${communityId}:${channelId}`);
  };
}
