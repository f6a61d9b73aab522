import { Hash, MessageSquare, MessageSquareReply, Users } from 'lucide-react';
import { useState, type ReactNode } from 'react';
import { useAuthor } from '#src/core/profiles/use-author.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { cn } from '#src/shell/ui/cn.ts';
import { Button } from '#src/shell/ui/inputs/button.tsx';
import { IconButton } from '#src/shell/ui/inputs/icon-button.tsx';
import { useDisplayName } from '#src/shell/ui/people/display-name.ts';
import { UserName } from '#src/shell/ui/people/user-name.tsx';
import { AudioMessagePlayer } from '#src/chat/render/content/audio/audio-message-player.tsx';
import type { TimelineMessage } from '#src/chat/timeline/fold/types.ts';
import { PersonAvatar } from '#src/chat/timeline/message/person-avatar.tsx';
import { ShortAge } from '#src/chat/timeline/message/row/short-age.tsx';
import type { Definition } from '../definitions/fold-definitions.ts';
import { messagePreviewText } from '../dialogs/message-preview-text.ts';
import { TopicIcon } from '../topics/topic-icon.tsx';
import { topicDisplayName, type TopicRow } from '../topics/topic-rows.ts';
import { PULSE_MESSAGES } from './pulse-messages.ts';
import type { PulseConversation, SpokenMessage, Tally } from './talk/pulse-feed.ts';

interface CountChipProps {
  readonly icon: ReactNode;
  readonly count: number;
  readonly label: string;
}

/** A number whose icon says what it counts. */
function CountChip({ count, icon, label }: CountChipProps) {
  const { formatNumber } = useAppIntl();
  return (
    <span
      data-tip={label}
      className="num inline-flex flex-none items-center gap-1 text-xs text-muted-foreground [&>.lucide]:size-3.5"
    >
      {icon}
      <span className="sr-only">{label}: </span>
      {formatNumber(count)}
    </span>
  );
}

const FIRST_ROWS = 3;

export interface ListSectionProps<Item> {
  readonly title: string;
  readonly icon: ReactNode;
  readonly items: readonly Item[];
  /** The number of rows that are shown before the list is expanded. */
  readonly first?: number;
  /** Called instead of expanding the list here. */
  readonly onViewAll?: () => void;
  readonly className?: string;
  readonly children: (item: Item) => ReactNode;
}

/** Shows the first items of a list, and all on demand. The rows need keys. */
export function ListSection<Item>({
  children,
  className,
  first = FIRST_ROWS,
  icon,
  items,
  onViewAll,
  title,
}: ListSectionProps<Item>) {
  const { formatMessage } = useAppIntl();
  const [isExpanded, setIsExpanded] = useState(false);
  if (items.length === 0) return null;
  return (
    <section aria-label={title} className="grid min-w-0 grid-cols-1 content-start gap-1">
      <header className="flex min-h-8 items-center gap-2">
        <span aria-hidden className="text-muted-foreground [&>.lucide]:size-4">
          {icon}
        </span>
        <h3 className="min-w-0 flex-1 truncate font-semibold">{title}</h3>
        {items.length > first && (
          <Button
            variant="ghost"
            size="small"
            aria-expanded={onViewAll ? undefined : isExpanded}
            onClick={onViewAll ?? (() => setIsExpanded(!isExpanded))}
          >
            {formatMessage(isExpanded ? PULSE_MESSAGES.less : PULSE_MESSAGES.viewAll)}
          </Button>
        )}
      </header>
      <ul className={cn('grid min-w-0 gap-1', className)}>
        {(isExpanded ? items : items.slice(0, first)).map(children)}
      </ul>
    </section>
  );
}

const ROW = 'cut-sm flex w-full min-w-0 items-center gap-3 px-2 py-2 text-start hover:bg-wash touch:min-h-11';

export interface ConversationRowProps {
  readonly conversation: PulseConversation;
  readonly topics: readonly TopicRow[];
  readonly isMissed?: boolean;
  readonly onOpen: () => void;
}

export function ConversationRow({ conversation, isMissed = false, onOpen, topics }: ConversationRowProps) {
  const { formatMessage, locale } = useAppIntl();
  const { latest, messages, participants, root, topicIds, unreadCount } = conversation;
  const topic = topics.find(({ id }) => topicIds.includes(id));
  const name = topic && topicDisplayName(topic, locale);
  return (
    <button type="button" onClick={onOpen} className={ROW}>
      {topic ? (
        <TopicIcon name={name!} icon={topic.icon} className="size-9 rounded-full!" />
      ) : (
        <PersonAvatar pubkey={root.pubkey} className="size-9 flex-none" />
      )}
      <span className="grid min-w-0 flex-1 gap-0.5">
        <span className="line-clamp-2 wrap-anywhere">
          {messagePreviewText(root) || formatMessage(PULSE_MESSAGES.attachment)}
        </span>
        <span className="truncate text-xs text-muted-foreground">
          {name && `${name} · `}
          <ShortAge since={latest.created_at} />
        </span>
      </span>
      <span className="grid flex-none justify-items-end gap-1">
        {isMissed ? (
          <CountChip icon={<MessageSquareReply />} count={unreadCount} label={formatMessage(PULSE_MESSAGES.unread)} />
        ) : (
          <CountChip icon={<MessageSquare />} count={messages.length} label={formatMessage(PULSE_MESSAGES.messages)} />
        )}
        <CountChip icon={<Users />} count={participants} label={formatMessage(PULSE_MESSAGES.members)} />
      </span>
    </button>
  );
}

export interface AudioRowProps {
  readonly item: SpokenMessage;
  readonly onOpen: () => void;
}

export function AudioRow({ item, onOpen }: AudioRowProps) {
  const { formatMessage } = useAppIntl();
  const { media, message } = item;
  const { duration, encryption, fallbacks, mime, name, size, url, waveform } = media;
  return (
    <div className="flex min-w-0 items-center gap-2 px-2">
      <PersonAvatar pubkey={message.pubkey} className="size-9 flex-none" withName />
      <div className="min-w-0 flex-1">
        <AudioMessagePlayer
          src={url}
          mime={mime}
          encryption={encryption}
          fallbacks={fallbacks}
          waveform={waveform}
          duration={duration}
          name={name}
          size={size === undefined ? undefined : Number(size)}
        />
      </div>
      <IconButton label={formatMessage(PULSE_MESSAGES.open)} onClick={onOpen}>
        <MessageSquare />
      </IconButton>
    </div>
  );
}

export interface PersonRowProps {
  readonly person: Tally<string>;
  readonly onOpen: (message: TimelineMessage) => void;
}

export function PersonRow({ onOpen, person }: PersonRowProps) {
  const { formatMessage } = useAppIntl();
  return (
    <button type="button" onClick={() => onOpen(person.latest)} className={ROW}>
      <PersonAvatar pubkey={person.id} className="size-9 flex-none" />
      <span className="min-w-0 flex-1 truncate font-medium">
        <UserName pubkey={person.id} />
      </span>
      <CountChip icon={<MessageSquare />} count={person.count} label={formatMessage(PULSE_MESSAGES.messages)} />
    </button>
  );
}

export interface DefinitionRowProps {
  readonly definition: Definition;
  readonly onOpen: () => void;
}

export function DefinitionRow({ definition: { author, meaning, term }, onOpen }: DefinitionRowProps) {
  const name = useDisplayName(author, useAuthor(author).data?.metadata);
  return (
    <button type="button" onClick={onOpen} className={cn(ROW, 'block!')}>
      <span className="block truncate font-medium">{term}</span>
      <span className="line-clamp-2 text-sm wrap-anywhere text-muted-foreground">{meaning}</span>
      <span className="block truncate text-xs text-muted-foreground">{name}</span>
    </button>
  );
}

export interface SubjectRowProps {
  /** `undefined` for a hashtag. */
  readonly topic: TopicRow | undefined;
  readonly name: string;
  /** The topic's path, or equivalent hashtags. */
  readonly details: string;
  readonly change: string | undefined;
  /** Relative to the most popular one, from 0 to 1. */
  readonly share: number;
  readonly count: number;
  readonly dialogs: number;
  readonly participants: number;
  readonly onOpen: () => void;
}

/** Shows how much is written about a topic or under a hashtag. */
export function SubjectRow({
  change,
  count,
  details,
  dialogs,
  name,
  onOpen,
  participants,
  share,
  topic,
}: SubjectRowProps) {
  const { formatMessage } = useAppIntl();
  return (
    <button type="button" data-tip={details} onClick={onOpen} className={ROW}>
      {topic ? (
        <TopicIcon name={name} icon={topic.icon} className="size-9" />
      ) : (
        <span aria-hidden className="grid size-9 flex-none place-items-center text-muted-foreground">
          <Hash />
        </span>
      )}
      <span className="grid min-w-0 flex-1 gap-1">
        <span className="flex min-w-0 items-baseline gap-2">
          <span className="truncate font-medium">{name}</span>
          {change && <span className="num flex-none text-xs text-muted-foreground">{change}</span>}
        </span>
        <span aria-hidden className="h-1 overflow-hidden rounded-full bg-wash-2">
          <span className="block h-full rounded-full bg-foreground" style={{ width: `${share * 100}%` }} />
        </span>
      </span>
      <span className="flex flex-none gap-2.5">
        <CountChip icon={<MessageSquare />} count={count} label={formatMessage(PULSE_MESSAGES.messages)} />
        {dialogs > 0 && (
          <CountChip icon={<MessageSquareReply />} count={dialogs} label={formatMessage(PULSE_MESSAGES.dialogs)} />
        )}
        <CountChip icon={<Users />} count={participants} label={formatMessage(PULSE_MESSAGES.members)} />
      </span>
    </button>
  );
}
