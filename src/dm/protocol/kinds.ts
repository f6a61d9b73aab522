// The layers of a private message, and what travels inside them (NIP-17, NIP-59).
import { DELETION_KIND, REACTION_KIND, TIMER_NOTICE_KIND } from '#src/core/nostr/kinds.ts';

/** Relays forward it without storing it. Used for typing and call signals. */
export const EPHEMERAL_WRAP_KIND = 21_059;

export const PRIVATE_MESSAGE_KIND = 14;
const FILE_MESSAGE_KIND = 15;
/** State updates of a mini-app for its instances on other devices. They aren't shown as messages. */
export const APP_UPDATE_KIND = 3310;
/** The current addresses of other participants' mini-apps. */
export const APP_PEER_KIND = 30_078;

export const DM17_MESSAGE_KINDS: readonly number[] = [PRIVATE_MESSAGE_KIND, FILE_MESSAGE_KIND];
/** The kinds that make up a conversation's history. */
export const DM17_ROW_KINDS: readonly number[] = [
  DELETION_KIND,
  REACTION_KIND,
  ...DM17_MESSAGE_KINDS,
  TIMER_NOTICE_KIND,
];
/** The kinds that the device stores. */
export const DM17_KINDS: readonly number[] = [...DM17_ROW_KINDS, APP_UPDATE_KIND];

export const isMessageKind = (kind: number): boolean => DM17_MESSAGE_KINDS.includes(kind);
