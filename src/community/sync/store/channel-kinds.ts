import {
  CALENDAR_DATE_KIND,
  CALENDAR_RSVP_KIND,
  CALENDAR_TIME_KIND,
  CHAT_MESSAGE_KIND,
  COMMENT_KIND,
  DELETION_KIND,
  ONCHAIN_ZAP_KIND,
  POLL_KIND,
  POLL_RESPONSE_KIND,
  REACTION_KIND,
  TIMER_NOTICE_KIND,
  ZAP_RECEIPT_KIND,
} from '#src/core/nostr/kinds.ts';
import { CHANNEL_EDIT_KIND } from '#src/community/protocol/kinds.ts';

/** Kinds that appear as their own row in a channel. */
export const CHANNEL_MESSAGE_KINDS: readonly number[] = [
  CHAT_MESSAGE_KIND,
  POLL_KIND,
  COMMENT_KIND,
  TIMER_NOTICE_KIND,
  CALENDAR_DATE_KIND,
  CALENDAR_TIME_KIND,
];

/** Kinds that change such a row or are counted at it. */
export const CHANNEL_SIDE_KINDS: readonly number[] = [
  DELETION_KIND,
  REACTION_KIND,
  POLL_RESPONSE_KIND,
  CHANNEL_EDIT_KIND,
  ONCHAIN_ZAP_KIND,
  ZAP_RECEIPT_KIND,
  CALENDAR_RSVP_KIND,
];

/** The side kinds that determine what a message says, or whether it is shown at all. */
export const CORRECTION_KINDS: readonly number[] = [DELETION_KIND, CHANNEL_EDIT_KIND];

/** Kinds with text by users. Only these count for when a user was first seen, for searches and for mentions. */
export const WRITTEN_KINDS: readonly number[] = [CHAT_MESSAGE_KIND, POLL_KIND, COMMENT_KIND];

/** The tags that are kept when a blocked user's message is emptied, so that it keeps its position. */
export const REDACTION_KEEP_TAGS: ReadonlySet<string> = new Set([
  'channel',
  'epoch',
  'ms',
  'd',
  'e',
  'E',
  'k',
  'K',
  'p',
  'P',
]);
