// Event kinds of relay groups (NIP-29) and of the members of a whole relay (NIP-43).

/** Adds a user, or changes their roles. */
export const PUT_USER_KIND = 9000;
export const REMOVE_USER_KIND = 9001;
export const EDIT_GROUP_KIND = 9002;
export const DELETE_GROUP_EVENT_KIND = 9005;
export const CREATE_GROUP_KIND = 9007;
export const DELETE_GROUP_KIND = 9008;
export const CREATE_GROUP_INVITE_KIND = 9009;
export const PIN_IN_GROUP_KIND = 9010;
export const JOIN_GROUP_KIND = 9021;
export const LEAVE_GROUP_KIND = 9022;

/** The relay itself signs the following kinds, for each group. Their `d` tag is the group's id. */
export const GROUP_ADMINS_KIND = 39001;
export const GROUP_MEMBERS_KIND = 39002;
export const GROUP_ROLES_KIND = 39003;
export const GROUP_PINS_KIND = 39005;

/** All members of the relay, signed by the relay itself. */
export const RELAY_MEMBERS_KIND = 13534;
export const JOIN_RELAY_KIND = 28934;
/** Relays generate an invite for each request by a user who may invite others. */
export const RELAY_INVITE_KIND = 28935;
