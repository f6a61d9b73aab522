import { CHAT_MESSAGE_KIND, COMMENT_KIND, DELETION_KIND, POLL_KIND, REACTION_KIND } from '#src/core/nostr/kinds.ts';
import {
  VELK_AMEND_KINDS,
  VELK_FORUM_POST_KIND,
  VELK_FORUM_REPLY_KIND,
  VELK_FORUM_VOTE_KIND,
  VELK_HUDDLE_ENDED_KIND,
  VELK_HUDDLE_JOINED_KIND,
  VELK_HUDDLE_LEFT_KIND,
  VELK_MESSAGE_KINDS,
  VELK_WORKFLOW_KINDS,
} from '#src/core/nostr/velk-kinds.ts';
import { DELETE_GROUP_EVENT_KIND } from '../model/group-kinds.ts';

/** The event kinds of a group, by their purpose. */
export interface RoomKinds {
  /** Shown in the list of messages. */
  readonly messages: readonly number[];
  /** Only shown in threads, and loaded with the message that they answer. */
  readonly replies: readonly number[];
  /** Edit or delete messages. */
  readonly changes: readonly number[];
  /** The number of messages per page. */
  readonly pageSize: number;
}

/** Events that refer to a message: reactions and comments. */
export const ABOUT_KINDS: readonly number[] = [REACTION_KIND, COMMENT_KIND];

export const GROUP_ROOM: RoomKinds = {
  messages: [CHAT_MESSAGE_KIND, POLL_KIND],
  replies: [],
  changes: [DELETION_KIND, DELETE_GROUP_EVENT_KIND],
  pageSize: 30,
};

const STREAM_ROOM: RoomKinds = {
  messages: VELK_MESSAGE_KINDS,
  replies: [],
  changes: [...VELK_AMEND_KINDS, VELK_HUDDLE_JOINED_KIND, VELK_HUDDLE_LEFT_KIND, VELK_HUDDLE_ENDED_KIND],
  pageSize: 40,
};
const WORKFLOW_ROOM: RoomKinds = { ...STREAM_ROOM, messages: [...VELK_MESSAGE_KINDS, ...VELK_WORKFLOW_KINDS] };
const FORUM_ROOM: RoomKinds = {
  messages: [VELK_FORUM_POST_KIND],
  replies: [VELK_FORUM_REPLY_KIND],
  changes: [...VELK_AMEND_KINDS, VELK_FORUM_VOTE_KIND, VELK_FORUM_REPLY_KIND],
  pageSize: 40,
};

export interface VelkChannelKind {
  readonly forum?: boolean;
  readonly workflow?: boolean;
}

export function velkRoom({ forum = false, workflow = false }: VelkChannelKind): RoomKinds {
  if (forum) return FORUM_ROOM;
  return workflow ? WORKFLOW_ROOM : STREAM_ROOM;
}
