// The strips between a topic's header and its messages.
import { ArrowRight } from 'lucide-react';
import type { ReactNode } from 'react';
import { groupBy } from '#src/core/group-by.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { commentRootEventId } from '#src/chat/timeline/fold/message-references.ts';
import type { TimelineMessage } from '#src/chat/timeline/fold/types.ts';
import { useCommunityPage } from '#src/community/view/community-page.ts';
import { TopicIcon } from './topic-icon.tsx';
import { TOPIC_TEXTS } from './topic-messages.ts';
import { isChannelMessage, messageTopics } from './topic-moves.ts';
import { topicDisplayName } from './topic-rows.ts';
import { useTopicMoves } from './use-topic-moves.ts';
import { useTopics } from './use-topics.ts';

const MOVED = messageDescriptorMap({
  updated: { id: 'topics.moved', defaultMessage: 'Message topics updated' },
});

/** The subtopics of the open topic. */
export function Subtopics() {
  const { formatMessage, locale } = useAppIntl();
  const { channel, openChannel } = useCommunityPage();
  const { topics } = useTopics();
  const below = topics.filter(({ parentId }) => parentId !== undefined && parentId === channel?.idHex);
  if (below.length === 0) return null;
  return (
    <Strip name={formatMessage(TOPIC_TEXTS.title)}>
      {below.map((topic) => {
        const name = topicDisplayName(topic, locale);
        return (
          <button key={topic.id} type="button" className={CHIP} onClick={() => openChannel(topic.id)}>
            <TopicIcon name={name} icon={topic.icon} className="size-5 text-xs" />
            <span className="max-w-48 truncate">{name}</span>
          </button>
        );
      })}
    </Strip>
  );
}

export interface MovedAwayProps {
  /** The channel's loaded messages. */
  readonly messages: readonly TimelineMessage[];
}

/** Links to the topics to which messages of the open channel were moved, with their number. */
export function MovedAway({ messages }: MovedAwayProps) {
  const { formatMessage } = useAppIntl();
  const { channel, channels, community, openChannel } = useCommunityPage();
  const { moves } = useTopicMoves(community, channels);
  const { nameOf } = useTopics();
  const gone = messages.flatMap((message) => {
    if (!moves.has(message.id) || !isChannelMessage(message) || commentRootEventId(message)) return [];
    const topics = messageTopics(message, moves);
    return channel && topics.includes(channel.idHex) ? [] : topics;
  });
  if (gone.length === 0) return null;
  const text = formatMessage(MOVED.updated);
  return (
    <Strip name={text}>
      {Array.from(
        groupBy(gone, (id) => id),
        ([id, { length }]) => (
          <button key={id} type="button" className={CHIP} onClick={() => openChannel(id)}>
            <span className="text-muted-foreground">{text}</span>
            <ArrowRight aria-hidden className="size-3.5 flex-none rtl:rotate-180" />
            <span className="max-w-48 truncate">{nameOf(id)}</span>
            <span className="text-muted-foreground tabular-nums">({length})</span>
          </button>
        ),
      )}
    </Strip>
  );
}

const CHIP =
  'cut-sm flex flex-none items-center gap-1.5 bg-wash px-2 py-1 text-sm hover:bg-wash-2 touch:min-h-11 touch:px-3';

const Strip = ({ children, name }: { readonly name: string; readonly children: ReactNode }) => (
  <nav
    aria-label={name}
    className="flex flex-none gap-1.5 overflow-x-auto border-b border-line px-4 py-1.5 swipes:px-3"
  >
    {children}
  </nav>
);
