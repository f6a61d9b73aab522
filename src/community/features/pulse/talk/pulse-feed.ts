// Groups messages into conversations and ranks them by how much they are worth reading.
import type { ChannelId } from '#src/core/contracts/ids.ts';
import { type ImetaInfo, parseImetaTags } from '#src/core/profiles/imeta.ts';
import { appendTo } from '#src/chat/timeline/fold/append-to.ts';
import { commentRootEventId, quotedEventIdOf } from '#src/chat/timeline/fold/message-references.ts';
import type { TimelineMessage } from '#src/chat/timeline/fold/types.ts';
import { byTime } from '../../dialogs/dialog-activity.ts';
import { revivedMessage } from '../../dialogs/discussions.ts';
import { channelMessageKey } from '../../shared-place.ts';
import { channelMessageKeyOf, messageChannelId } from '../../topics/topic-moves.ts';

export interface PulseConversation {
  readonly id: string;
  /** The oldest available message, if the first one is missing. */
  readonly root: TimelineMessage;
  readonly latest: TimelineMessage;
  /** Oldest first. */
  readonly messages: readonly TimelineMessage[];
  readonly topicIds: readonly ChannelId[];
  readonly participants: number;
  readonly unreadCount: number;
  /** The message that revived the conversation. */
  readonly continuation: TimelineMessage | undefined;
  readonly score: number;
}

export interface SpokenMessage {
  readonly message: TimelineMessage;
  readonly media: ImetaInfo;
}

export interface Tally<Id extends string> {
  readonly id: Id;
  readonly count: number;
  readonly latest: TimelineMessage;
}

export interface PulseFeed {
  /** Conversations with at least one reply. */
  readonly hot: readonly PulseConversation[];
  readonly revived: readonly PulseConversation[];
  readonly missed: readonly PulseConversation[];
  /** All conversations, latest first. */
  readonly latest: readonly PulseConversation[];
  readonly audio: readonly SpokenMessage[];
  readonly topics: readonly (Tally<ChannelId> & { readonly participants: number })[];
  readonly people: readonly Tally<string>[];
  /** The number of messages in the time window. */
  readonly count: number;
}

/** Until when the message's channel was read, in Unix seconds. */
export type ReadAt = (message: TimelineMessage) => number;

export interface FeedInput {
  readonly now: number;
  /** The length of the time window, in seconds. */
  readonly window: number;
  readonly messages: readonly TimelineMessage[];
  readonly self: string | undefined;
  /** Text channels that the user hasn't muted. */
  readonly channelIds: ReadonlySet<ChannelId>;
  readonly isFollowed: (topicId: ChannelId) => boolean;
  readonly topicsOf: (message: TimelineMessage) => readonly ChannelId[];
  readonly readAt: ReadAt;
}

const AHEAD_SECS = 60;
const FOLLOWED_BOOST = 1.3;
const OWN_BOOST = 1.15;
/** After this time, a conversation's score is halved. */
const FADING_HOURS = 6;

export function buildPulseFeed(input: FeedInput): PulseFeed {
  const { channelIds, now, window } = input;
  const since = now - window;
  const topics = new Map<TimelineMessage, readonly ChannelId[]>();
  for (const message of input.messages) {
    const messageTopicIds = [...new Set(input.topicsOf(message))].filter((id) => channelIds.has(id));
    const isHere = channelIds.has(messageChannelId(message)!) && message.created_at <= now + AHEAD_SECS;
    if (isHere && messageTopicIds.length > 0) topics.set(message, messageTopicIds);
  }
  const kept = [...topics.keys()].sort(byTime);
  const inWindow = kept.filter(({ created_at }) => created_at >= since);

  const groups = new Map<string, TimelineMessage[]>();
  const rootOf = rootFinder(kept);
  for (const message of kept) appendTo(groups, channelMessageKey(messageChannelId(message)!, rootOf(message)), message);
  const conversations = [...groups]
    .filter(([, messages]) => messages.at(-1)!.created_at >= since)
    .map(([id, messages]) => judge(id, messages, topics, input))
    .sort((a, b) => b.score - a.score || newestFirst(a.latest, b.latest) || (a.id < b.id ? -1 : 1));
  const scores = new Map(
    conversations.flatMap(({ messages, score }) => messages.map((message) => [message, score] as const)),
  );
  const missedScore = ({ score, unreadCount }: PulseConversation) => score * Math.log2(1 + unreadCount);
  return {
    hot: conversations.filter(({ messages }) => messages.length > 1),
    revived: conversations
      .filter(({ continuation }) => continuation)
      .sort((a, b) => newestFirst(a.continuation!, b.continuation!)),
    missed: conversations.filter(({ unreadCount }) => unreadCount > 0).sort((a, b) => missedScore(b) - missedScore(a)),
    latest: conversations.toSorted((a, b) => newestFirst(a.latest, b.latest)),
    audio: inWindow
      .flatMap(spokenIn)
      .sort((a, b) => (scores.get(b.message) ?? 0) - (scores.get(a.message) ?? 0) || newestFirst(a.message, b.message)),
    topics: tally(inWindow, (message) => topics.get(message)!).sort(
      (a, b) => b.count - a.count || (a.id < b.id ? -1 : 1),
    ),
    people: tally(inWindow, ({ pubkey }) => [pubkey]).sort(
      (a, b) => b.count - a.count || newestFirst(a.latest, b.latest) || (a.id < b.id ? -1 : 1),
    ),
    count: inWindow.length,
  };
}

const newestFirst = (a: TimelineMessage, b: TimelineMessage): number => b.created_at - a.created_at;

/**
 * Replies to the same missing message still form one conversation. A reply to a message in another channel starts a new
 * one.
 */
function rootFinder(kept: readonly TimelineMessage[]): (message: TimelineMessage) => string {
  const byId = new Map<string, TimelineMessage>(kept.map((message) => [message.id, message]));
  const roots = new Map<string, string>();
  return (message) => {
    const visited: string[] = [];
    let root: string | undefined;
    for (let at = message; root === undefined;) {
      const known = roots.get(at.id);
      const parentId = commentRootEventId(at) ?? quotedEventIdOf(at);
      const parent = parentId === undefined ? undefined : byId.get(parentId);
      if (known) root = known;
      // Messages that quote each other in a circle.
      else if (visited.includes(at.id)) root = visited.toSorted()[0];
      else if (parentId === undefined) root = at.id;
      else if (!parent) root = parentId;
      else if (messageChannelId(parent) !== messageChannelId(at)) root = at.id;
      visited.push(at.id);
      if (parent) at = parent;
    }
    for (const id of visited) roots.set(id, root);
    return root;
  };
}

function judge(
  id: string,
  messages: readonly TimelineMessage[],
  topics: ReadonlyMap<TimelineMessage, readonly ChannelId[]>,
  { isFollowed, now, readAt, self, window }: FeedInput,
): PulseConversation {
  const [root, latest] = [messages[0]!, messages.at(-1)!];
  const recent = messages.filter(({ created_at }) => created_at >= now - window);
  const people = new Set(messages.map(({ pubkey }) => pubkey));
  const topicIds = [...new Set(messages.flatMap((message) => topics.get(message)!))];
  const boost = (topicIds.some(isFollowed) ? FOLLOWED_BOOST : 1) * (people.has(self ?? '') ? OWN_BOOST : 1);
  const ageHours = Math.max(0, now - latest.created_at) / 3600;
  return {
    id,
    root: messages.find((message) => channelMessageKeyOf(message) === id) ?? root,
    latest,
    messages,
    topicIds,
    participants: people.size,
    unreadCount: recent.filter((message) => message.pubkey !== self && message.created_at > readAt(message)).length,
    continuation: revivedMessage(messages, now - window, now),
    score: ((Math.log2(1 + recent.length) + Math.log2(1 + people.size)) * boost) / (1 + ageHours / FADING_HOURS),
  };
}

function spokenIn(message: TimelineMessage): readonly SpokenMessage[] {
  if (message.tags.some(([name]) => name === 'content-warning')) return [];
  const media = [...parseImetaTags(message.tags).values()].find(
    ({ mime, spoiler }) => mime?.startsWith('audio/') && !spoiler,
  );
  return media ? [{ message, media }] : [];
}

/** Messages must be in chronological order. */
function tally<Id extends string>(
  messages: readonly TimelineMessage[],
  idsOf: (message: TimelineMessage) => readonly Id[],
) {
  const found = new Map<Id, TimelineMessage[]>();
  for (const message of messages) for (const id of idsOf(message)) appendTo(found, id, message);
  return Array.from(found, ([id, group]) => ({
    id,
    count: group.length,
    latest: group.at(-1)!,
    participants: new Set(group.map(({ pubkey }) => pubkey)).size,
  }));
}

/** Shows each conversation only in the first section that includes it. */
export function dedupeFeedSections({ hot, missed, revived }: Pick<PulseFeed, 'hot' | 'missed' | 'revived'>) {
  const without = (...shown: readonly (readonly PulseConversation[])[]) => {
    const ids = new Set(shown.flat().map(({ id }) => id));
    return ({ id }: PulseConversation) => !ids.has(id);
  };
  return { missed, revived: revived.filter(without(missed)), hot: hot.filter(without(missed, revived)) };
}

/** Where the user continues reading: at the first unread message, or where the conversation was revived. */
export function pickOpeningMessage(
  messages: readonly TimelineMessage[],
  start: number,
  now: number,
  self: string | undefined,
  readAt: ReadAt,
): TimelineMessage | undefined {
  const recent = messages.filter(({ created_at }) => created_at >= start && created_at <= now).sort(byTime);
  const isNew = (message: TimelineMessage) =>
    messageChannelId(message) !== undefined && message.pubkey !== self && message.created_at > readAt(message);
  return recent.find(isNew) ?? revivedMessage(messages, start, now) ?? recent[0];
}
