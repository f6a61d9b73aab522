/** Unsigned 64-bit sets; on the wire they travel as decimal texts. */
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

/** The owner's set, bits without a name included. */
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

/** What everyone may do in a ranked community that doesn't say otherwise. */
export const DEFAULT_EVERYONE_PERMISSIONS = MEMBER_CHANNEL_PERMISSIONS | P.CHANGE_NICKNAME;

/** What an overwrite may allow or deny. */
export const OVERWRITE_PERMISSIONS =
  MEMBER_CHANNEL_PERMISSIONS |
  P.MANAGE_MESSAGES |
  P.PRIORITY_SPEAKER |
  P.MUTE_MEMBERS |
  P.DEAFEN_MEMBERS |
  P.MOVE_MEMBERS |
  P.MODERATE_MEMBERS;

/** The set of the Admin role in communities without ranked roles. */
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

/** Whoever holds one of these writes control editions, and so needs the community's control key. */
export const MANAGER_PERMISSIONS =
  P.MANAGE_ROLES | P.MANAGE_CHANNELS | P.MANAGE_METADATA | P.BAN | P.CREATE_INVITE | P.PIN_MESSAGES;

/** The rank of @everyone and of members without roles. 0 is the owner's, and smaller is higher. */
export const LOWEST_POSITION = 4_294_967_295;

export const holdsAll = (held: bigint, bits: bigint): boolean => (held & bits) === bits;

/** A staff bit other than mentioning everyone, which many communities hand to ordinary members. */
export const hasStaffPermission = (bits: bigint): boolean => (bits & STAFF_PERMISSIONS & ~P.MENTION_EVERYONE) !== 0n;
