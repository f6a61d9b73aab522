// Event kinds of velk workspace servers: relays with team chat, forums, huddles and workflows.

/** A moderator's deletion (NIP-29). */
const VELK_DELETE_EVENT_KIND = 9005;
export const VELK_MESSAGE_KIND = 40002;
/** The content is the new text of the message in the "e" tag. */
export const VELK_EDIT_KIND = 40003;
/** A code diff, with repository, commit and file in tags. */
export const VELK_DIFF_KIND = 40008;
/** JSON with a type such as member_joined or channel_created. */
export const VELK_SYSTEM_EVENT_KIND = 40099;
/** A channel's newest event of this kind is its canvas. */
export const VELK_CANVAS_KIND = 40100;
/** The ends of a range of kinds that are all shown as chat messages. */
export const VELK_CHAT_RANGE_FIRST_KIND = 43001;
export const VELK_CHAT_RANGE_LAST_KIND = 43006;

export const VELK_FORUM_POST_KIND = 45001;
/** "+" or "-" on a post. Each voter's newest vote counts, and a deletion withdraws it. */
export const VELK_FORUM_VOTE_KIND = 45002;
export const VELK_FORUM_REPLY_KIND = 45003;

/** The four huddle kinds carry the same ephemeral_channel_id. */
export const VELK_HUDDLE_STARTED_KIND = 48100;
export const VELK_HUDDLE_JOINED_KIND = 48101;
export const VELK_HUDDLE_LEFT_KIND = 48102;
export const VELK_HUDDLE_ENDED_KIND = 48103;

export const VELK_PRESENCE_KIND = 20001;
export const VELK_TYPING_KIND = 20002;

/** Asks the server to open a direct conversation with the accounts in the "p" tags. */
export const VELK_DM_OPEN_KIND = 41010;
/** The conversations visible to a user, as "h" tags. */
export const VELK_DM_VISIBILITY_KIND = 30622;
export const VELK_WORKFLOW_KIND = 30620;
export const VELK_EMOJI_PACK_KIND = 30030;
/** Marks the pack with the server's own emoji. */
export const VELK_CUSTOM_EMOJI_TAG = 'velk:custom-emoji';

const CHAT_RANGE_KINDS = [VELK_CHAT_RANGE_FIRST_KIND, 43002, 43003, 43004, 43005, VELK_CHAT_RANGE_LAST_KIND];

export const VELK_MESSAGE_KINDS = [
  9,
  40001,
  VELK_MESSAGE_KIND,
  VELK_DIFF_KIND,
  VELK_SYSTEM_EVENT_KIND,
  ...CHAT_RANGE_KINDS,
  VELK_HUDDLE_STARTED_KIND,
] as const;

export const VELK_FORUM_KINDS = [VELK_FORUM_POST_KIND, VELK_FORUM_REPLY_KIND] as const;

/** Events that change or delete an existing message. */
export const VELK_AMEND_KINDS = [5, VELK_DELETE_EVENT_KIND, VELK_EDIT_KIND] as const;

/** What the live subscription requests from a velk relay. */
export const VELK_CHANNEL_KINDS = [
  5,
  7,
  9,
  VELK_DELETE_EVENT_KIND,
  VELK_MESSAGE_KIND,
  VELK_EDIT_KIND,
  VELK_DIFF_KIND,
  VELK_SYSTEM_EVENT_KIND,
  ...CHAT_RANGE_KINDS,
  VELK_FORUM_POST_KIND,
  VELK_FORUM_VOTE_KIND,
  VELK_FORUM_REPLY_KIND,
  VELK_HUDDLE_STARTED_KIND,
  VELK_HUDDLE_JOINED_KIND,
  VELK_HUDDLE_LEFT_KIND,
  VELK_HUDDLE_ENDED_KIND,
  VELK_CANVAS_KIND,
] as const;

export const VELK_UNREAD_KINDS = [9, VELK_MESSAGE_KIND, VELK_FORUM_POST_KIND, VELK_FORUM_REPLY_KIND] as const;

/** A workflow, its trigger, and the steps, outcomes and approvals of its runs. */
export const VELK_WORKFLOW_KINDS = [
  VELK_WORKFLOW_KIND,
  46020,
  46001,
  46002,
  46003,
  46004,
  46005,
  46006,
  46007,
  46010,
  46011,
  46012,
] as const;
