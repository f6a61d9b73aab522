import { CheckCheck, TextAlignStart } from 'lucide-react';
import { useEffect, useRef } from 'react';
import { COMMUNITY_ROOM_PREFIX } from '#src/core/names/room-keys.ts';
import { markBootSettled } from '#src/core/sync/boot-settled.ts';
import { COMMON_MESSAGES } from '#src/i18n/common-messages.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { Button } from '#src/shell/ui/inputs/button.tsx';
import { EmptyState } from '#src/shell/ui/status/empty-state.tsx';
import { Spinner } from '#src/shell/ui/status/spinner.tsx';
import { UnlessAway } from '#src/shell/ui/status/unless-away.tsx';
import { useMessagesToShow } from '#src/chat/timeline/list/hidden/use-messages-to-show.ts';
import { useMutes } from '#src/community/admin/use-mutes.ts';
import { SelectionBar } from '#src/community/features/choosing/selection-bar.tsx';
import { primaryMessageTopic } from '#src/community/features/topics/topic-moves.ts';
import { useTopicMoves } from '#src/community/features/topics/use-topic-moves.ts';
import { useCommunityPage } from '#src/community/view/community-page.ts';
import { useCommunityUnread } from '#src/community/view/read-marks/unread-context.ts';
import { useShownMessages } from '#src/community/view/shown-messages.ts';
import { FeedFrame } from '#src/community/view/feed/feed-frame.tsx';
import { FeedList } from '#src/community/view/feed/feed-list.tsx';
import { planFeedRows } from '#src/community/view/feed/plan-feed-rows.ts';
import { useCommunityFeed } from '#src/community/view/feed/use-community-feed.ts';

const MESSAGES = messageDescriptorMap({
  loading: { id: 'tavrinePage.allMessages.loading', defaultMessage: 'Loading messages…' },
  empty: {
    id: 'tavrinePage.allMessages.empty',
    defaultMessage: "No messages yet. Every channel's messages will show up here together.",
  },
  markAllRead: { id: 'tavrinePage.communityMenu.markAllRead', defaultMessage: 'Mark all as read' },
  loadOlder: { id: 'tavrinePage.allMessages.loadOlder', defaultMessage: 'Load older messages' },
});

/** All messages of the community, newest first. */
export function AllMessagesPane() {
  const { formatMessage } = useAppIntl();
  const scroller = useRef<HTMLElement>(null);
  const { channels, community, communityId, control } = useCommunityPage();
  const { byChannel, markAllRead } = useCommunityUnread();
  const { isTavrineChannelMuted } = useMutes();
  /** These channels put the dot on the Feed's icon. */
  const unread = [...byChannel.keys()].filter((id) => !isTavrineChannelMuted(COMMUNITY_ROOM_PREFIX, communityId, id));
  const { hasMore, isLoadingOlder, loadOlder, ...feed } = useCommunityFeed(community, channels);
  const messages = useMessagesToShow(feed.messages);
  const { moves } = useTopicMoves(community, channels);
  useShownMessages(messages);
  const isLoading = feed.isLoading || !control;
  // Marks start-up as complete, so that deferred parts such as the member list are loaded.
  const isDrawn = !isLoading || messages.length > 0;
  useEffect(() => {
    if (isDrawn) markBootSettled();
  }, [isDrawn]);
  return (
    <FeedFrame scroller={scroller} above={<SelectionBar />}>
      {byChannel.size > 0 && (
        <Button
          variant="ghost"
          size="small"
          icon={<CheckCheck />}
          onClick={markAllRead}
          className="me-4 flex-none self-end swipes:me-3"
        >
          {formatMessage(MESSAGES.markAllRead)}
        </Button>
      )}
      {messages.length === 0 && (
        <UnlessAway relays={community?.relays}>
          <EmptyState icon={isLoading ? <Spinner /> : <TextAlignStart />}>
            {formatMessage(isLoading ? MESSAGES.loading : MESSAGES.empty)}
          </EmptyState>
        </UnlessAway>
      )}
      <FeedList
        scroller={scroller}
        unread={new Set(unread)}
        rows={planFeedRows(messages, (message) => primaryMessageTopic(message, moves))}
      />
      {hasMore && (
        <Button busy={isLoadingOlder} onClick={loadOlder} className="mt-4 flex-none self-center">
          {formatMessage(isLoadingOlder ? COMMON_MESSAGES.loading : MESSAGES.loadOlder)}
        </Button>
      )}
    </FeedFrame>
  );
}
