import { Bookmark, BookmarkCheck, ChevronRight, Info, Pencil } from 'lucide-react';
import { useState } from 'react';
import type { ChannelId } from '#src/core/contracts/ids.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { Button } from '#src/shell/ui/inputs/button.tsx';
import { IconButton } from '#src/shell/ui/inputs/icon-button.tsx';
import { Popover, PopoverContent, PopoverTrigger } from '#src/shell/ui/overlays/popover.tsx';
import { useCommunityPage } from '#src/community/view/community-page.ts';
import { useOpenPageDialog } from '#src/community/view/page-dialogs.ts';
import { TopicIcon } from './topic-icon.tsx';
import { TOPIC_TEXTS } from './topic-messages.ts';
import { topicDisplayDescription, topicDisplayName, topicPath } from './topic-rows.ts';
import { useTopicSubscriptions } from './use-topic-subscriptions.ts';
import { useTopics } from './use-topics.ts';

/** The menu in a topic's header: its description and parent topics, and the actions to follow or edit it. */
export function TopicMenu() {
  const { formatMessage, locale } = useAppIntl();
  const { can, channel, isDissolved, openChannel } = useCommunityPage();
  const { topics } = useTopics();
  const { isSubscribed, setSubscribed } = useTopicSubscriptions();
  const openDialog = useOpenPageDialog();
  const [isOpen, setOpen] = useState(false);
  const topic = topics.find(({ id }) => id === channel?.idHex);
  if (!topic) return null;
  const name = topicDisplayName(topic, locale);
  const isFollowed = isSubscribed(topic.id);
  const label = formatMessage(TOPIC_TEXTS.details);
  const open = (id: ChannelId) => {
    setOpen(false);
    if (id !== topic.id) openChannel(id);
  };
  return (
    <Popover open={isOpen} onOpenChange={setOpen}>
      <PopoverTrigger asChild>
        <IconButton label={label} data-tip={label} className="touch:size-11">
          <Info aria-hidden />
        </IconButton>
      </PopoverTrigger>
      <PopoverContent align="end" aria-label={label} className="grid w-80 max-w-[calc(100vw-2rem)] gap-3 p-4">
        <div className="flex min-w-0 items-center gap-3">
          <TopicIcon name={name} icon={topic.icon} />
          <h2 className="min-w-0 text-lg font-semibold wrap-anywhere">{name}</h2>
        </div>
        <p className="max-h-48 overflow-y-auto wrap-anywhere whitespace-pre-wrap empty:hidden">
          {topicDisplayDescription(topic, locale)}
        </p>
        <ol className="flex flex-wrap items-center gap-1 text-sm">
          {topicPath(topic, topics).map((above, at) => (
            <li key={above.id} className="flex min-w-0 items-center gap-1">
              {at > 0 && <ChevronRight aria-hidden className="size-3.5 flex-none rtl:rotate-180" />}
              <button
                type="button"
                aria-current={above.id === topic.id || undefined}
                className="truncate hover:underline touch:min-h-11"
                onClick={() => open(above.id)}
              >
                {topicDisplayName(above, locale)}
              </button>
            </li>
          ))}
        </ol>
        <p className="text-sm text-muted-foreground">{formatMessage(TOPIC_TEXTS.belongs)}</p>
        <div className="flex flex-wrap gap-2">
          <Button
            size="small"
            aria-pressed={isFollowed}
            icon={isFollowed ? <BookmarkCheck /> : <Bookmark />}
            onClick={() => setSubscribed(topic.id, !isFollowed)}
          >
            {formatMessage(isFollowed ? TOPIC_TEXTS.unfollow : TOPIC_TEXTS.follow)}
          </Button>
          {can.manageChannels && !isDissolved && (
            <Button
              size="small"
              icon={<Pencil />}
              onClick={() => {
                setOpen(false);
                openDialog({ kind: 'topic', topicId: topic.id });
              }}
            >
              {formatMessage(TOPIC_TEXTS.edit)}
            </Button>
          )}
        </div>
      </PopoverContent>
    </Popover>
  );
}
