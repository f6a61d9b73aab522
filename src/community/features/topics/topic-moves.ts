// Decides where messages are shown: in the topics to which staff have moved them, or else in the channel where they
// were written.
import {
  type ChannelId,
  type CommunityId,
  type EventId,
  parseChannelId,
  parseEventId,
  type Pubkey,
} from '#src/core/contracts/ids.ts';
import { CHAT_MESSAGE_KIND, COMMENT_KIND, POLL_KIND } from '#src/core/nostr/kinds.ts';
import {
  list,
  object,
  oneOf,
  optional,
  parseJsonObject,
  record,
  type Shape,
  type ShapeValue,
  text,
  valueOf,
  where,
  WRONG,
} from '#src/core/shapes.ts';
import { tagValue } from '#src/core/nostr/tags.ts';
import type { TimelineMessage } from '#src/chat/timeline/fold/types.ts';
import { APP_DATA } from '#src/community/protocol/app-data/app-data-streams.ts';
import type { CommunityChannel, ControlState, PlainRumor } from '#src/community/protocol/types.ts';
import { channelMessageKey, hasMoveMessagesRight, type PlaceVerdict } from '../shared-place.ts';

export const MAX_MOVED = 100;

const channelId: Shape<ChannelId> = (input) => parseChannelId(input) ?? WRONG;
const upTo100 = <Value>(shape: Shape<Value>) => where(list(shape), ({ length }) => length <= MAX_MOVED);
const channelIds = upTo100(channelId);

const storedMove = object({
  app: oneOf(APP_DATA.topicMoves),
  community: text,
  source: channelId,
  destinations: optional(where(channelIds, ({ length }) => length > 0)),
  /** Older versions supported only one. */
  destination: optional(channelId),
  op: optional(oneOf('set', 'add')),
  ids: upTo100<EventId>((input) => parseEventId(input) ?? WRONG),
  bases: optional(where(record(channelIds), (bases) => Object.keys(bases).length <= MAX_MOVED)),
});

export type MoveOperation = 'set' | 'add';

export interface TopicMove {
  readonly id: EventId;
  /** The channel in which the message was written. */
  readonly source: ChannelId;
  /** Never empty. */
  readonly destinations: readonly ChannelId[];
  readonly author: Pubkey;
  readonly ms: number;
  /** The id of the entry that moved the message. */
  readonly eventId: EventId;
}

export type TopicMoves = ReadonlyMap<string, TopicMove>;
export const NO_MOVES: TopicMoves = new Map();

export interface MoveRules {
  readonly communityId: CommunityId;
  /** Checks current permissions: when a member loses the permission, their earlier moves no longer apply. */
  readonly mayMove: (author: Pubkey) => boolean;
  /**
   * `shared`: a channel whose key every member has. Moves to a `closed` channel are ignored, so their messages stay
   * where they were written.
   */
  readonly judge: (channelId: string) => PlaceVerdict;
}

export const moveRulesOf = (
  communityId: CommunityId,
  channels: readonly CommunityChannel[],
  { banned, channels: folded, ownerHex, roster }: ControlState,
): MoveRules => {
  const isOpen = openTopicsOf(channels);
  return {
    communityId,
    mayMove: (author) => !banned.has(author) && hasMoveMessagesRight(roster, ownerHex, author),
    judge: (channelId) => {
      if (isOpen(channelId)) return 'shared';
      const channel = folded.get(channelId as ChannelId);
      return channel && !channel.deleted ? 'closed' : 'gone';
    },
  };
};

/** Whether a channel is a text channel whose key every member has. */
export function openTopicsOf(channels: readonly CommunityChannel[]): (channelId: string | undefined) => boolean {
  const open = new Set<string | undefined>(
    channels.flatMap(({ idHex, isPrivate, view }) => (isPrivate || view === 'voice' ? [] : idHex)),
  );
  return (channelId) => open.has(channelId);
}

export function foldTopicMoves(entries: readonly PlainRumor[], rules: MoveRules): TopicMoves {
  const { communityId, judge, mayMove } = rules;
  const isOpenTopic = (channelId: string) => judge(channelId) === 'shared';
  const moves = new Map<string, TopicMove>();
  for (const { author, content, ms, rumorId } of entries.toSorted(compareEntries)) {
    if (!mayMove(author)) continue;
    const parsed = parseMove(content, communityId);
    if (!parsed || !isOpenTopic(parsed.source)) continue;
    if (parsed.destinations.some((topic) => judge(topic) === 'closed')) continue;
    // A deleted topic doesn't affect the entry's other destinations.
    const entry = { ...parsed, destinations: parsed.destinations.filter(isOpenTopic) };
    if (entry.destinations.length === 0) continue;
    for (const messageId of entry.ids) {
      const destinations = destinationsOf(entry, messageId, moves.get(messageId), isOpenTopic);
      const moved = { id: messageId, source: entry.source, destinations, author, ms, eventId: rumorId };
      moves.set(messageId, moved);
    }
  }
  return moves;
}

/** Oldest first; entries of the same time by id. */
export const compareEntries = (a: PlainRumor, b: PlainRumor): number =>
  a.ms - b.ms || (a.rumorId < b.rumorId ? -1 : Number(a.rumorId > b.rumorId));

type ParsedMove = ShapeValue<typeof storedMove> & { readonly destinations: readonly ChannelId[] };

function parseMove(content: string, communityId: CommunityId): ParsedMove | undefined {
  const entry = valueOf(storedMove, parseJsonObject(content));
  if (entry?.community !== communityId) return undefined;
  const destinations = entry.destinations ?? (entry.destination ? [entry.destination] : []);
  return destinations.length > 0 ? { ...entry, destinations } : undefined;
}

function destinationsOf(
  { bases = {}, destinations, op, source }: ParsedMove,
  messageId: string,
  before: TopicMove | undefined,
  isOpenTopic: (channelId: string) => boolean,
): ChannelId[] {
  if (op !== 'add') return [...new Set(destinations)];
  const based = (Object.hasOwn(bases, messageId) ? bases[messageId]! : []).filter(isOpenTopic);
  const known = before?.source === source ? before.destinations : based;
  return [...new Set([...(known.length > 0 ? known : [source]), ...destinations])];
}

/** Topics whose messages are shown in other topics. */
export const moveSourcesOf = (moves: TopicMoves): Set<ChannelId> =>
  new Set(
    [...moves.values()].flatMap(({ destinations, source }) =>
      destinations.some((topic) => topic !== source) ? source : [],
    ),
  );

/** Whether messages were moved out of the channel, or into it. */
export const isTouchedByMoves = (channelId: ChannelId, moves: TopicMoves): boolean =>
  [...moves.values()].some(({ destinations, source }) => (source === channelId) !== destinations.includes(channelId));

/** The messages that were moved into the channel, by the channel in which they were written. */
export function movedInto(channelId: ChannelId, moves: TopicMoves): ReadonlyMap<ChannelId, readonly EventId[]> {
  const ids = new Map<ChannelId, EventId[]>();
  for (const { destinations, id, source } of moves.values()) {
    if (source === channelId || !destinations.includes(channelId)) continue;
    ids.set(source, [...(ids.get(source) ?? []), id]);
  }
  return ids;
}

type TopicMessage = Pick<TimelineMessage, 'id' | 'kind' | 'tags'>;

export const messageChannelId = ({ tags }: Pick<TimelineMessage, 'tags'>): ChannelId | undefined =>
  tagValue(tags, 'channel') as ChannelId | undefined;

export const channelMessageKeyOf = (message: Pick<TimelineMessage, 'id' | 'tags'>): string =>
  channelMessageKey(messageChannelId(message) ?? '', message.id);

/** Kinds that can be moved to topics and selected together. */
const MOVABLE_KINDS: ReadonlySet<number> = new Set([CHAT_MESSAGE_KIND, COMMENT_KIND, POLL_KIND]);

/** Whether the message was written by a member in a channel. */
export const isChannelMessage = (message: Pick<TimelineMessage, 'kind' | 'tags'>): boolean =>
  MOVABLE_KINDS.has(message.kind) && messageChannelId(message) !== undefined;

/** Replies in a thread move together with its first message, unless they were moved themselves. */
export function messageTopics(message: TopicMessage, moves: TopicMoves): readonly ChannelId[] {
  const channelId = messageChannelId(message);
  if (!channelId) return [];
  for (const messageId of [message.id, ...(message.kind === COMMENT_KIND ? answeredIds(message) : [])]) {
    const move = moves.get(messageId);
    if (move?.source === channelId) return move.destinations;
  }
  return [channelId];
}

const answeredIds = ({ tags }: Pick<TimelineMessage, 'tags'>): string[] =>
  tags.flatMap(([name, value = '']) => (name === 'e' || name === 'E' ? value : []));

export const primaryMessageTopic = (message: TopicMessage, moves: TopicMoves): ChannelId | undefined =>
  messageTopics(message, moves)[0];

/** Adds all direct and indirect replies that are among the known messages. */
export function withReplies(
  messages: readonly TimelineMessage[],
  known: readonly TimelineMessage[],
): readonly TimelineMessage[] {
  const all = new Map(messages.map((message) => [message.id, message]));
  const comments = known.filter(({ kind }) => kind === COMMENT_KIND);
  for (let before = 0; before < all.size;) {
    before = all.size;
    for (const comment of comments) {
      if (answeredIds(comment).some((id) => all.has(id))) all.set(comment.id, comment);
    }
  }
  return [...all.values()];
}
