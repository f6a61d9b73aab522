// The kinds of events in a workspace channel: messages, and rows about other activity.
import { CHAT_MESSAGE_KIND } from '#src/core/nostr/kinds.ts';
import {
  VELK_CHAT_RANGE_FIRST_KIND,
  VELK_CHAT_RANGE_LAST_KIND,
  VELK_FORUM_POST_KIND,
  VELK_FORUM_REPLY_KIND,
  VELK_MESSAGE_KIND,
} from '#src/core/nostr/velk-kinds.ts';

const MESSAGE_KINDS = [CHAT_MESSAGE_KIND, 40001, VELK_MESSAGE_KIND, VELK_FORUM_POST_KIND, VELK_FORUM_REPLY_KIND];

export const isVelkMessageKind = (kind: number): boolean =>
  MESSAGE_KINDS.includes(kind) || (kind >= VELK_CHAT_RANGE_FIRST_KIND && kind <= VELK_CHAT_RANGE_LAST_KIND);

/** From the trigger of a workflow to its last approval, and requests to trigger one. */
export const isWorkflowEventKind = (kind: number): boolean => (kind >= 46001 && kind <= 46012) || kind === 46020;
