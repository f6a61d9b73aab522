// The layers of a private message, and what travels inside them (NIP-17, NIP-59).
import { DELETION_KIND, REACTION_KIND, TIMER_NOTICE_KIND } from '#src/core/nostr/kinds.ts';

/** Relays pass it on and keep nothing: typing, signals of a call. */
export const EPHEMERAL_WRAP_KIND = 21_059;

export const PRIVATE_MESSAGE_KIND = 14;
const FILE_MESSAGE_KIND = 15;
/** What a mini-app in a conversation tells its copies on other devices. It is no message to anybody. */
export const APP_UPDATE_KIND = 3310;
/** Where the mini-apps of others can be reached at the moment. */
export const APP_PEER_KIND = 30_078;

export const DM17_MESSAGE_KINDS: readonly number[] = [PRIVATE_MESSAGE_KIND, FILE_MESSAGE_KIND];
/** What the history of a conversation consists of. */
export const DM17_ROW_KINDS: readonly number[] = [
  DELETION_KIND,
  REACTION_KIND,
  ...DM17_MESSAGE_KINDS,
  TIMER_NOTICE_KIND,
];
/** What the device keeps. */
export const DM17_KINDS: readonly number[] = [...DM17_ROW_KINDS, APP_UPDATE_KIND];

export const isMessageKind = (kind: number): boolean => DM17_MESSAGE_KINDS.includes(kind);
