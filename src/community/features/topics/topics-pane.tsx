import { Bookmark, BookmarkCheck, FolderPlus, Layers, Pencil, Plus } from 'lucide-react';
import { useEffect, useRef, useState, type RefObject } from 'react';
import type { ChannelId } from '#src/core/contracts/ids.ts';
import { channelSyncTopic } from '#src/core/names/wire-scopes.ts';
import { useNostr } from '#src/core/relay/nostr-provider.tsx';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { useDelayedFlag } from '#src/shell/gestures/use-delayed-flag.ts';
import { cn } from '#src/shell/ui/cn.ts';
import { takeLostFocus } from '#src/shell/ui/focus/focus-return.ts';
import { Button } from '#src/shell/ui/inputs/button.tsx';
import { IconButton } from '#src/shell/ui/inputs/icon-button.tsx';
import { SearchField } from '#src/shell/ui/inputs/search-field.tsx';
import { SegmentedChoice } from '#src/shell/ui/inputs/segmented-choice.tsx';
import { DeferredRow } from '#src/shell/ui/parts/deferred-row.tsx';
import { ScrollArea } from '#src/shell/ui/panes/scroll-area.tsx';
import { EmptyState } from '#src/shell/ui/status/empty-state.tsx';
import { Skeleton } from '#src/shell/ui/status/skeleton.tsx';
import { whenNear } from '#src/media/pictures/when-near.ts';
import { ShortAge } from '#src/chat/timeline/message/row/short-age.tsx';
import { setChannelSyncContext } from '#src/community/sync/history/channel-contexts.ts';
import { useCommunityPage } from '#src/community/view/community-page.ts';
import { useCommunityFeed } from '#src/community/view/feed/use-community-feed.ts';
import { useOpenPageDialog } from '#src/community/view/page-dialogs.ts';
import { useBackCloses } from '#src/community/view/use-back-closes.ts';
import { useSyncTopic } from '#src/community/view/use-sync-topic.ts';
import { TopicIcon } from './topic-icon.tsx';
import { TOPIC_TEXTS } from './topic-messages.ts';
import { messageTopics } from './topic-moves.ts';
import {
  listTopics,
  type TopicActivity,
  topicActivity,
  topicDisplayDescription,
  topicDisplayName,
  topicPath,
  topicPathText,
  type TopicRow,
} from './topic-rows.ts';
import { useTopicMoves } from './use-topic-moves.ts';
import { useTopicSubscriptions } from './use-topic-subscriptions.ts';
import { useTopics } from './use-topics.ts';

const MESSAGES = messageDescriptorMap({
  intro: { id: 'topics.intro', defaultMessage: 'Find a subject, join a conversation, or start your own.' },
  alphabetical: { id: 'topics.alphabetical', defaultMessage: 'Name' },
  recent: { id: 'topics.recent', defaultMessage: 'Recent activity' },
  empty: { id: 'topics.empty', defaultMessage: 'No topics yet. Create a topic with just a name.' },
  private: { id: 'topics.private', defaultMessage: 'Private topic' },
  loadedMessages: {
    id: 'topics.loadedMessages',
    defaultMessage: '{count, plural, one {# message} other {# messages}}',
  },
  participants: {
    id: 'topics.participants',
    defaultMessage: '{count, plural, one {# participant} other {# participants}}',
  },
  subtopics: { id: 'topics.subtopics', defaultMessage: '{count, plural, one {# subtopic} other {# subtopics}}' },
  statsNote: {
    id: 'topics.statsNote',
    defaultMessage: 'Activity reflects available message history on this device.',
  },
  sort: { id: 'topics.sort', defaultMessage: 'Sort' },
});

/** Enough cards to fill a large screen. */
const FIRST_CARDS = 30;
const CARD_PX = 150;
/** By then, the messages that a sync has stored are counted. */
const COUNTED_MS = 1_000;

/** The community's topics as a tree, one level at a time. */
export function TopicsPane() {
  const { formatMessage, locale } = useAppIntl();
  const { can, channels, community, control, isDissolved } = useCommunityPage();
  const { topics } = useTopics();
  const { isLoading, readMessages } = useCommunityFeed(community, channels);
  const { moves } = useTopicMoves(community, channels);
  const openDialog = useOpenPageDialog();
  const scroller = useRef<HTMLElement>(null);
  const [search, setSearch] = useState('');
  const [inside, setInside] = useState<ChannelId>();
  const [sort, setSort] = useState<'name' | 'recent'>('name');

  const selected = topics.find(({ id }) => id === inside);
  const activityOf = topicActivity(readMessages, (message) => messageTopics(message, moves));
  const shown = listTopics(topics, { search, sort, inside: selected?.id }, locale, (id) => activityOf(id).latest);
  const canManage = can.manageChannels && !isDissolved;
  const enter = (id: ChannelId | undefined) => {
    setInside(id);
    setSearch('');
  };
  useBackCloses(() => enter(undefined), selected !== undefined);
  const isWaiting = topics.length === 0 && !control;

  return (
    <ScrollArea
      ref={scroller}
      aria-label={formatMessage(TOPIC_TEXTS.title)}
      className="flex min-h-0 flex-1 flex-col gap-3 p-4 swipes:p-3"
    >
      <header className="flex flex-wrap items-center gap-3">
        <div className="min-w-0 flex-[1_1_12rem]">
          <h2
            // The button that had the focus may be gone, so the heading takes it.
            key={selected?.id}
            ref={takeLostFocus}
            tabIndex={-1}
            // The page's header already shows the title of the first level.
            className={selected ? 'truncate text-lg font-semibold' : 'sr-only'}
          >
            {selected ? topicDisplayName(selected, locale) : formatMessage(TOPIC_TEXTS.title)}
          </h2>
          <p className="text-sm text-muted-foreground">
            {(selected && topicDisplayDescription(selected, locale)) || formatMessage(MESSAGES.intro)}
          </p>
        </div>
        {canManage && (
          <Button icon={<Plus />} onClick={() => openDialog({ kind: 'topic', parentId: selected?.id })}>
            {formatMessage(selected ? TOPIC_TEXTS.createSubtopic : TOPIC_TEXTS.create)}
          </Button>
        )}
      </header>
      <div className="flex flex-wrap items-center gap-2">
        <SearchField
          className="min-w-[min(12rem,100%)] flex-1"
          placeholder={formatMessage(TOPIC_TEXTS.search)}
          value={search}
          onChange={setSearch}
        />
        <SegmentedChoice
          label={formatMessage(MESSAGES.sort)}
          value={sort}
          onChange={setSort}
          options={[
            { value: 'name', label: formatMessage(MESSAGES.alphabetical) },
            { value: 'recent', label: formatMessage(MESSAGES.recent) },
          ]}
        />
      </div>
      {selected && (
        <nav aria-label={formatMessage(TOPIC_TEXTS.details)} className="flex flex-wrap items-center gap-1 text-sm">
          <button type="button" className="hover:underline touch:min-h-11" onClick={() => enter(undefined)}>
            {formatMessage(TOPIC_TEXTS.all)}
          </button>
          {topicPath(selected, topics).map((topic) => (
            <span key={topic.id} className="flex items-center gap-1">
              <span aria-hidden>/</span>
              <button
                type="button"
                className="hover:underline touch:min-h-11"
                aria-current={topic.id === selected.id || undefined}
                onClick={() => enter(topic.id)}
              >
                {topicDisplayName(topic, locale)}
              </button>
            </span>
          ))}
        </nav>
      )}
      {isWaiting && (
        <div className="grid gap-3 [grid-template-columns:repeat(auto-fill,minmax(min(16rem,100%),1fr))]">
          {['a', 'b', 'c'].map((key) => (
            <Skeleton key={key} className="h-36 rounded-sm" />
          ))}
        </div>
      )}
      {!isWaiting && shown.length === 0 && (
        <EmptyState icon={<Layers />}>
          {formatMessage(search.trim() ? TOPIC_TEXTS.noResults : MESSAGES.empty)}
        </EmptyState>
      )}
      <ul className="grid gap-3 [grid-template-columns:repeat(auto-fill,minmax(min(16rem,100%),1fr))]">
        {shown.map((topic, at) => (
          <li key={topic.id} className="min-w-0">
            <DeferredRow active={at >= FIRST_CARDS} minHeight={CARD_PX} rootRef={scroller}>
              <TopicCard
                topic={topic}
                path={topicPathText(topic, topics, locale)}
                showsPath={search.trim() !== ''}
                activity={isLoading ? undefined : activityOf(topic.id)}
                subtopics={topics.filter(({ parentId }) => parentId === topic.id).length}
                canManage={canManage}
                onEnter={() => enter(topic.id)}
              />
            </DeferredRow>
          </li>
        ))}
      </ul>
      {shown.length > 0 && <p className="text-xs text-muted-foreground">{formatMessage(MESSAGES.statsNote)}</p>}
    </ScrollArea>
  );
}

interface TopicCardProps {
  readonly topic: TopicRow;
  readonly path: string;
  readonly showsPath: boolean;
  /** `undefined` until it is known. */
  readonly activity: TopicActivity | undefined;
  readonly subtopics: number;
  readonly canManage: boolean;
  readonly onEnter: () => void;
}

/** Fetches a topic's newest messages once its card is visible. Returns whether they are still loading. */
function useTopicNews({ channel, id }: TopicRow, card: RefObject<HTMLElement | null>): boolean {
  const { nostr } = useNostr();
  const { community } = useCommunityPage();
  const [isSeen, setSeen] = useState(false);
  useEffect(() => (card.current ? whenNear(card.current, 0, () => setSeen(true)) : undefined), [card]);
  useEffect(
    () => (community ? setChannelSyncContext(id, { nostr, community, channel }) : undefined),
    [channel, community, id, nostr],
  );
  const { status } = useSyncTopic(isSeen ? channelSyncTopic(id) : undefined, 'background');
  return !useDelayedFlag(status !== 'idle' && status !== 'pending', COUNTED_MS);
}

function TopicCard({ canManage, onEnter, path, showsPath, subtopics, topic, ...known }: TopicCardProps) {
  const { formatMessage, locale } = useAppIntl();
  const { openChannel } = useCommunityPage();
  const openDialog = useOpenPageDialog();
  const { isSubscribed, setSubscribed } = useTopicSubscriptions();
  const isFollowed = isSubscribed(topic.id);
  const card = useRef<HTMLElement>(null);
  const isComing = useTopicNews(topic, card);
  const activity = isComing && known.activity?.count === 0 ? undefined : known.activity;
  const name = topicDisplayName(topic, locale);
  return (
    <article
      ref={card}
      aria-label={name}
      className="frame relative cut flex h-full flex-col rounded-sm [--frame-line:var(--line)]"
    >
      <button
        type="button"
        title={path}
        onClick={() => openChannel(topic.id)}
        className="flex flex-1 flex-col gap-2 p-3 text-start"
      >
        <span className={cn('flex w-full min-w-0 items-center gap-3', canManage && 'pe-15 touch:pe-21')}>
          <TopicIcon name={name} icon={topic.icon} />
          <span className="min-w-0">
            <span className="block truncate font-semibold">{name}</span>
            {topic.channel.isPrivate && (
              <span className="block text-xs text-muted-foreground">{formatMessage(MESSAGES.private)}</span>
            )}
            {showsPath && <span className="block truncate text-xs text-muted-foreground">{path}</span>}
          </span>
        </span>
        <span className="line-clamp-3 text-sm text-muted-foreground">{topicDisplayDescription(topic, locale)}</span>
        <span className="mt-auto flex flex-wrap gap-x-3 text-xs text-muted-foreground">
          {activity ? (
            <>
              <span>{formatMessage(MESSAGES.loadedMessages, { count: activity.count })}</span>
              <span>{formatMessage(MESSAGES.participants, { count: activity.participants })}</span>
              {activity.latest > 0 && (
                <span>
                  <ShortAge since={activity.latest} />
                </span>
              )}
            </>
          ) : (
            '…'
          )}
        </span>
      </button>
      {canManage && (
        <div className="absolute top-4 right-1.5 flex touch:top-2.5">
          <IconButton
            label={formatMessage(TOPIC_TEXTS.createSubtopic)}
            onClick={() => openDialog({ kind: 'topic', parentId: topic.id })}
          >
            <FolderPlus />
          </IconButton>
          <IconButton
            label={formatMessage(TOPIC_TEXTS.edit)}
            onClick={() => openDialog({ kind: 'topic', topicId: topic.id })}
          >
            <Pencil />
          </IconButton>
        </div>
      )}
      <div className="flex flex-wrap items-center gap-1 border-t border-line p-1">
        <Button variant="ghost" size="small" onClick={onEnter} className="me-auto px-2">
          {formatMessage(MESSAGES.subtopics, { count: subtopics })}
        </Button>
        <Button
          variant="ghost"
          size="small"
          icon={isFollowed ? <BookmarkCheck /> : <Bookmark />}
          aria-pressed={isFollowed}
          onClick={() => setSubscribed(topic.id, !isFollowed)}
          className="px-2"
        >
          {formatMessage(isFollowed ? TOPIC_TEXTS.unfollow : TOPIC_TEXTS.follow)}
        </Button>
      </div>
    </article>
  );
}
