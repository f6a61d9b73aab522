// The event kinds common to all kinds of conversations. Kinds of a single feature are defined there.
export const DELETION_KIND = 5;
export const REACTION_KIND = 7;
export const CHAT_MESSAGE_KIND = 9;
/** A message for a single reader (NIP-59): a seal inside a wrap, each backdated by up to two days. */
export const SEAL_KIND = 13;
export const GIFT_WRAP_KIND = 1059;
export const GIFT_WRAP_JITTER_SECS = 172_800;
export const POLL_RESPONSE_KIND = 1018;
export const POLL_KIND = 1068;
export const COMMENT_KIND = 1111;
export const TIMER_NOTICE_KIND = 1740;
export const ONCHAIN_ZAP_KIND = 8333;
export const ZAP_REQUEST_KIND = 9734;
export const ZAP_RECEIPT_KIND = 9735;
export const TYPING_KIND = 23311;
/** Proves to a web server who sends the request (NIP-98). */
export const HTTP_AUTH_KIND = 27235;
export const CALENDAR_DATE_KIND = 31922;
export const CALENDAR_TIME_KIND = 31923;
export const CALENDAR_RSVP_KIND = 31925;
export const INVITE_BUNDLE_KIND = 33301;
/** A relay's description of one of its groups (NIP-29). */
export const GROUP_METADATA_KIND = 39000;

/** Relays forward such events without storing them, and devices don't store them either (NIP-01). */
export const isEphemeralKind = (kind: number): boolean => kind >= 20_000 && kind < 30_000;
