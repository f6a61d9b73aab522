/** Unsigned 64-bit sets, sent as decimal strings. */
export const PERMISSIONS = {
  MANAGE_ROLES: 1n << 0n,
  MANAGE_CHANNELS: 1n << 1n,
  MANAGE_METADATA: 1n << 2n,
  KICK: 1n << 3n,
  BAN: 1n << 4n,
  MANAGE_MESSAGES: 1n << 5n,
  CREATE_INVITE: 1n << 6n,
  VIEW_AUDIT_LOG: 1n << 8n,
  MENTION_EVERYONE: 1n << 9n,
  PIN_MESSAGES: 1n << 11n,
  VIEW_CHANNEL: 1n << 13n,
  SEND_MESSAGES: 1n << 14n,
  SEND_IN_THREADS: 1n << 15n,
  ATTACH_FILES: 1n << 16n,
  ADD_REACTIONS: 1n << 17n,
  READ_MESSAGE_HISTORY: 1n << 18n,
  CONNECT: 1n << 19n,
  SPEAK: 1n << 20n,
  VIDEO: 1n << 21n,
  PRIORITY_SPEAKER: 1n << 22n,
  MUTE_MEMBERS: 1n << 23n,
  DEAFEN_MEMBERS: 1n << 24n,
  MOVE_MEMBERS: 1n << 25n,
  MODERATE_MEMBERS: 1n << 26n,
  MANAGE_NICKNAMES: 1n << 28n,
  CHANGE_NICKNAME: 1n << 29n,
} as const;

const P = PERMISSIONS;

/** The owner's permissions. Includes unnamed bits. */
export const ALL_PERMISSIONS = (1n << 64n) - 1n;

const MEMBER_CHANNEL_PERMISSIONS =
  P.VIEW_CHANNEL |
  P.SEND_MESSAGES |
  P.SEND_IN_THREADS |
  P.ATTACH_FILES |
  P.ADD_REACTIONS |
  P.READ_MESSAGE_HISTORY |
  P.CONNECT |
  P.SPEAK |
  P.VIDEO;

/** The default permissions of @everyone in communities with ranked roles. */
export const DEFAULT_EVERYONE_PERMISSIONS = MEMBER_CHANNEL_PERMISSIONS | P.CHANGE_NICKNAME;

/** The permissions that an overwrite can allow or deny. */
export const OVERWRITE_PERMISSIONS =
  MEMBER_CHANNEL_PERMISSIONS |
  P.MANAGE_MESSAGES |
  P.PRIORITY_SPEAKER |
  P.MUTE_MEMBERS |
  P.DEAFEN_MEMBERS |
  P.MOVE_MEMBERS |
  P.MODERATE_MEMBERS;

/** The permissions of the Admin role in communities without ranked roles. */
export const STAFF_PERMISSIONS =
  P.MANAGE_ROLES |
  P.MANAGE_CHANNELS |
  P.MANAGE_METADATA |
  P.KICK |
  P.BAN |
  P.MANAGE_MESSAGES |
  P.CREATE_INVITE |
  P.VIEW_AUDIT_LOG |
  P.MENTION_EVERYONE |
  P.PIN_MESSAGES;

/** Members with any of these write control editions, so they need the community's control key. */
export const MANAGER_PERMISSIONS =
  P.MANAGE_ROLES | P.MANAGE_CHANNELS | P.MANAGE_METADATA | P.BAN | P.CREATE_INVITE | P.PIN_MESSAGES;

/** The rank of @everyone and of members without roles. The owner's is 0; smaller is higher. */
export const LOWEST_POSITION = 4_294_967_295;

export const holdsAll = (held: bigint, bits: bigint): boolean => (held & bits) === bits;

/**
 * Whether any staff permission is set. Mentioning everyone doesn't count, since many communities allow it to ordinary
 * members.
 */
export const hasStaffPermission = (bits: bigint): boolean => (bits & STAFF_PERMISSIONS & ~P.MENTION_EVERYONE) !== 0n;
