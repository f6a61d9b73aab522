// Keys of rooms in read positions and notification levels.
import type { ChannelId } from '../contracts/ids.ts';

/** A direct conversation: the peer's public key, or the key of a group conversation. */
export const dmReadKey = (conversation: string) => `dm:${conversation}`;
/** A group on a relay. The relay's address is used as given. */
export const groupReadKey = (relay: string, group: string) => `${relay}::${group}`;
/** The same group in notifications; all other rooms use one key for both. */
export const groupRoomKey = (relay: string, group: string) => `h:${relay}|${group}`;
/** A thread that is open on its own. */
export const threadRoomKey = (roomKey: string, threadRoot: string) => `${roomKey}:t:${threadRoot}`;
/** The read-position key of a room, given its key in notifications. */
export function notificationRoomReadKey(roomKey: unknown): string | undefined {
  if (typeof roomKey !== 'string') return undefined;
  if (/^(dm|t2):/.test(roomKey)) return roomKey;
  const [, relay, group] = /^h:(.+)\|(.*)$/s.exec(roomKey) ?? [];
  return relay === undefined || group === undefined ? undefined : groupReadKey(relay, group);
}
/** The prefix of communities' keys. Relay groups have their relay's address there. */
export const COMMUNITY_ROOM_PREFIX = 't2';
/** A whole community by its id, or one of its channels by the channel's id. */
export const tavrineChannelReadKey = (id: string) => `${COMMUNITY_ROOM_PREFIX}:${id}`;
export const tavrineMentionReadKey = (communityId: string) => `t2m:${communityId}`;
export const tavrineThreadReadKey = (threadRoot: string) => `t2t:${threadRoot}`;
export const tavrineInviteReadKey = 't2inv';

/** The notification level of a community's channel. Its read position uses `tavrineChannelReadKey`. */
export const tavrineChannelLevelKey = (communityId: string, channelId: ChannelId) =>
  groupReadKey(tavrineChannelReadKey(communityId), channelId);
