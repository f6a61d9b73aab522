// Keys of rooms in read positions and notification levels.

/** A direct conversation: the peer's public key, or the key of a group conversation. */
export const dmReadKey = (conversation: string) => `dm:${conversation}`;
/** A group on a relay, with the relay's address as it is given. */
export const groupReadKey = (relay: string, group: string) => `${relay}::${group}`;
/** The same group among the rooms that notify; all others have one key for both. */
export const groupRoomKey = (relay: string, group: string) => `h:${relay}|${group}`;
/** A thread that lies open by itself. */
export const threadRoomKey = (roomKey: string, threadRoot: string) => `${roomKey}:t:${threadRoot}`;
/** Under which key the read position of a room stands that has notified. */
export function notificationRoomReadKey(roomKey: unknown): string | undefined {
  if (typeof roomKey !== 'string') return undefined;
  if (/^(dm|t2):/.test(roomKey)) return roomKey;
  const [, relay, group] = /^h:(.+)\|(.*)$/s.exec(roomKey) ?? [];
  return relay === undefined || group === undefined ? undefined : groupReadKey(relay, group);
}
/** How the keys of communities begin; relay groups have their relay's address there. */
export const COMMUNITY_ROOM_PREFIX = 't2';
/** A whole community by its id, or one of its channels by the channel's id. */
export const tavrineChannelReadKey = (id: string) => `${COMMUNITY_ROOM_PREFIX}:${id}`;
export const tavrineMentionReadKey = (communityId: string) => `t2m:${communityId}`;
export const tavrineThreadReadKey = (threadRoot: string) => `t2t:${threadRoot}`;
export const tavrineInviteReadKey = 't2inv';

/** The notification level of a community's channel; its read position goes by `tavrineChannelReadKey`. */
export const tavrineChannelLevelKey = (communityId: string, channelId: string) =>
  groupReadKey(tavrineChannelReadKey(communityId), channelId);
