// Every text channel is a topic, and topics can contain others.
import type { ChannelId } from '#src/core/contracts/ids.ts';
import type { TimelineMessage } from '#src/chat/timeline/fold/types.ts';
import { parseTopicMeta, type TopicDetails } from '#src/community/protocol/rules/topic-metadata.ts';
import type { CommunityChannel } from '#src/community/protocol/types.ts';
import { isTopic } from '#src/community/view/channel/is-topic.ts';
import { localText } from '#src/community/sync/channels/local-name.ts';

export interface TopicRow extends TopicDetails {
  readonly id: ChannelId;
  readonly name: string;
  readonly channel: CommunityChannel;
}

/** In channel order, without the main chat. */
export const topicChannelsOf = (channels: readonly CommunityChannel[]): TopicRow[] =>
  channels
    .filter(isTopic)
    .map((channel) => ({ ...parseTopicMeta(channel), id: channel.idHex, name: channel.name, channel }));

/** From the top-level topic down to this one. */
export function topicPath(topic: TopicRow, topics: readonly TopicRow[]): TopicRow[] {
  const path: TopicRow[] = [];
  const isNew = (one: TopicRow | undefined): one is TopicRow =>
    one !== undefined && !path.some(({ id }) => id === one.id);
  const aboveOf = ({ parentId }: TopicRow) => (parentId ? topics.find(({ id }) => id === parentId) : undefined);
  for (let above: TopicRow | undefined = topic; isNew(above); above = aboveOf(above)) path.unshift(above);
  return path;
}

type Named = Pick<TopicRow, 'name' | 'names' | 'description' | 'descriptions'>;

/** In the reader's language if available, otherwise the original name. */
export const topicDisplayName = ({ name, names }: Named, locale: string): string => localText(names, locale, name);

export const topicDisplayDescription = ({ description, descriptions }: Named, locale: string): string =>
  localText(descriptions, locale, description ?? '');

export const topicPathText = (topic: TopicRow, topics: readonly TopicRow[], locale: string): string =>
  topicPath(topic, topics)
    .map((one) => topicDisplayName(one, locale))
    .join(' / ');

/** Concurrent changes can put two topics below each other, which makes both unreachable from the top. */
const isInCircle = (topic: TopicRow, topics: readonly TopicRow[]): boolean =>
  topicPath(topic, topics)[0]?.parentId === topic.id;

export interface TopicActivity {
  readonly count: number;
  readonly participants: number;
  /** Unix seconds; 0 without messages. */
  readonly latest: number;
}

const QUIET: TopicActivity = { count: 0, participants: 0, latest: 0 };

/** The activity in each topic, as far as messages are loaded. */
export function topicActivity(
  messages: readonly TimelineMessage[],
  topicsOf: (message: TimelineMessage) => readonly ChannelId[],
): (id: ChannelId) => TopicActivity {
  const found = new Map<ChannelId, { count: number; latest: number; readonly authors: Set<string> }>();
  for (const message of messages) {
    for (const id of topicsOf(message)) {
      const summary = found.get(id) ?? { count: 0, latest: 0, authors: new Set() };
      summary.count++;
      summary.latest = Math.max(summary.latest, message.created_at);
      summary.authors.add(message.pubkey);
      found.set(id, summary);
    }
  }
  return (id) => {
    const summary = found.get(id);
    return summary ? { count: summary.count, participants: summary.authors.size, latest: summary.latest } : QUIET;
  };
}

export interface TopicChoice {
  readonly search: string;
  /** The topic whose subtopics are shown. */
  readonly inside: ChannelId | undefined;
  readonly sort: 'name' | 'recent';
}

/** The topics on the page: search results, or one level of the tree. */
export function listTopics(
  topics: readonly TopicRow[],
  { inside, search, sort }: TopicChoice,
  locale: string,
  latestOf: (id: ChannelId) => number,
): TopicRow[] {
  const wanted = search.trim().toLocaleLowerCase(locale);
  const ids = new Set(topics.map(({ id }) => id));
  const isShown = (topic: TopicRow) => {
    if (wanted) return topicPathText(topic, topics, locale).toLocaleLowerCase(locale).includes(wanted);
    if (inside) return topic.parentId === inside;
    return !topic.parentId || !ids.has(topic.parentId) || isInCircle(topic, topics);
  };
  const byName = (a: TopicRow, b: TopicRow) => a.name.localeCompare(b.name, locale);
  const byAge = (a: TopicRow, b: TopicRow) => latestOf(b.id) - latestOf(a.id);
  return topics.filter(isShown).sort((a, b) => (sort === 'recent' && byAge(a, b)) || byName(a, b));
}
