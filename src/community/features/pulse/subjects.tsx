import { Hash, Layers } from 'lucide-react';
import { useState } from 'react';
import type { ChannelId } from '#src/core/contracts/ids.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { Button } from '#src/shell/ui/inputs/button.tsx';
import { PillTabs } from '#src/shell/ui/inputs/pill-tabs.tsx';
import type { TimelineMessage } from '#src/chat/timeline/fold/types.ts';
import { hashtagAliasGroup, readHashtagAliases } from '#src/community/admin/metadata/hashtag-aliases.ts';
import { useCommunityPage } from '#src/community/view/community-page.ts';
import { messageTagger } from '../dialogs/message-tags.ts';
import { useKnownDialogs } from '../dialogs/use-dialogs.ts';
import { popularHashtags } from '../topics/popular-hashtags.ts';
import { useTopics } from '../topics/use-topics.ts';
import { formatCountChange } from './figures/change-text.ts';
import type { Span } from './figures/periods.ts';
import type { PulseList } from './lists.tsx';
import { PULSE_MESSAGES } from './pulse-messages.ts';
import { SubjectRow } from './rows.tsx';
import type { Pulse } from './use-pulse.ts';

const FIRST_ROWS = 5;

export interface SubjectsProps {
  readonly pulse: Pulse;
  readonly now: number;
  readonly onOpenList: (list: PulseList) => void;
}

/** The most discussed topics and hashtags. */
export function Subjects({ now, onOpenList, pulse }: SubjectsProps) {
  const intl = useAppIntl();
  const { formatMessage } = intl;
  const [tab, setTab] = useState<'topics' | 'hashtags'>('topics');
  const [isExpanded, setIsExpanded] = useState(false);
  const topics = usePopularTopics(pulse, onOpenList);
  const hashtags = usePopularHashtags(pulse, now, onOpenList);
  if (topics.length === 0 && hashtags.length === 0) return null;

  const subjects = tab === 'topics' ? topics : hashtags;
  const most = Math.max(1, ...subjects.map(({ count }) => count));
  return (
    <section className="grid min-w-0 grid-cols-1 content-start gap-1">
      <div className="flex min-h-8 flex-wrap items-center justify-between gap-1">
        <PillTabs
          labels="always"
          className="-ms-1"
          value={tab}
          onChange={(next) => {
            setTab(next);
            setIsExpanded(false);
          }}
          tabs={[
            { id: 'topics', icon: <Layers className="size-4" />, label: formatMessage(PULSE_MESSAGES.topics) },
            { id: 'hashtags', icon: <Hash className="size-4" />, label: formatMessage(PULSE_MESSAGES.hashtags) },
          ]}
        />
        {subjects.length > FIRST_ROWS && (
          <Button variant="ghost" size="small" aria-expanded={isExpanded} onClick={() => setIsExpanded(!isExpanded)}>
            {formatMessage(isExpanded ? PULSE_MESSAGES.less : PULSE_MESSAGES.viewAll)}
          </Button>
        )}
      </div>
      {subjects.length === 0 && <p className="px-2 text-muted-foreground">{formatMessage(PULSE_MESSAGES.noData)}</p>}
      <ul className="grid min-w-0 gap-1">
        {(isExpanded ? subjects : subjects.slice(0, FIRST_ROWS)).map(({ before, id, ...subject }) => (
          <li key={id} className="min-w-0">
            <SubjectRow
              {...subject}
              share={subject.count / most}
              change={formatCountChange(intl, subject.count, before)}
            />
          </li>
        ))}
      </ul>
    </section>
  );
}

const isDuring =
  ({ end, start }: Span) =>
  ({ created_at }: TimelineMessage): boolean =>
    created_at >= start && created_at < end;

function usePopularTopics(pulse: Pulse, onOpenList: SubjectsProps['onOpenList']) {
  const { dialogs, feed, pool, series, topicsOf } = pulse;
  const { nameOf, pathOf, topics } = useTopics();
  const { start } = series.range;
  const earlier = pulse.earlier && pool.filter(isDuring(pulse.earlier)).flatMap(distinctTopics(topicsOf));
  return feed.topics.flatMap(({ count, id, participants }) => {
    const topic = topics.find((each) => each.id === id);
    if (!topic) return [];
    const isHere = (message: TimelineMessage) => message.created_at >= start && topicsOf(message).includes(id);
    const open = () =>
      onOpenList({
        title: nameOf(id),
        entries: feed.latest.flatMap((conversation) => {
          const message = conversation.messages.find(isHere);
          return message ? { conversation, message } : [];
        }),
      });
    const isActive = ({ activity, dialog }: Pulse['dialogs'][number]) =>
      dialog.topicIds.includes(id) && activity.visibleMessages.some(({ created_at }) => created_at >= start);
    return {
      id: id as string,
      topic,
      name: nameOf(id),
      details: pathOf(id),
      count,
      participants,
      dialogs: dialogs.filter(isActive).length,
      before: earlier?.filter((each) => each === id).length,
      onOpen: open,
    };
  });
}

const distinctTopics =
  (topicsOf: Pulse['topicsOf']) =>
  (message: TimelineMessage): ChannelId[] => [...new Set(topicsOf(message))];

function usePopularHashtags(
  { earlier: span, messages, series }: Pulse,
  now: number,
  onOpenList: SubjectsProps['onOpenList'],
) {
  const { channels, community, control } = useCommunityPage();
  const known = useKnownDialogs(community, channels);
  const aliases = readHashtagAliases(control?.metadata);
  const tagsOf = messageTagger(known, messages);
  const { range } = series;
  const earlier = span && popularHashtags(messages, tagsOf, aliases, span.start, span.end - 1);
  return popularHashtags(messages, tagsOf, aliases, range.start, now).map(({ count, participants, tag }) => {
    const same = hashtagAliasGroup(tag, aliases);
    const isMeant = (message: TimelineMessage) =>
      message.created_at >= range.start &&
      message.created_at <= now &&
      tagsOf(message).some((one) => same.includes(one));
    return {
      id: tag,
      topic: undefined,
      name: `#${tag}`,
      details: same.map((one) => `#${one}`).join(' · '),
      count,
      participants: participants.size,
      dialogs: 0,
      before: earlier && (earlier.find((one) => one.tag === tag)?.count ?? 0),
      onOpen: () =>
        onOpenList({
          title: `#${tag}`,
          entries: [],
          tagged: messages.filter(isMeant).toSorted((a, b) => b.created_at - a.created_at || (a.id < b.id ? -1 : 1)),
        }),
    };
  });
}
