import { AtSign } from 'lucide-react';
import { useRef } from 'react';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { EmptyState } from '#src/shell/ui/status/empty-state.tsx';
import { Spinner } from '#src/shell/ui/status/spinner.tsx';
import { UnlessAway } from '#src/shell/ui/status/unless-away.tsx';
import { useMessagesToShow } from '#src/chat/timeline/list/hidden/use-messages-to-show.ts';
import { SelectionBar } from '#src/community/features/choosing/selection-bar.tsx';
import { useCommunityPage } from '#src/community/view/community-page.ts';
import { useTavrineMentions } from '#src/community/view/read-marks/use-tavrine-mentions.ts';
import { useWhenSeen } from '#src/chat/read-marks/use-when-seen.ts';
import { FeedFrame } from '#src/community/view/feed/feed-frame.tsx';
import { FeedList } from '#src/community/view/feed/feed-list.tsx';
import { channelIdOf } from '#src/community/view/feed/plan-feed-rows.ts';
import { useShownMessages } from '#src/community/view/shown-messages.ts';

const MESSAGES = messageDescriptorMap({
  loading: { id: 'tavrinePage.mentions.loading', defaultMessage: 'Loading mentions…' },
  empty: {
    id: 'tavrinePage.mentions.empty',
    defaultMessage: "No mentions yet. When someone @-mentions you, it'll show up here.",
  },
});

/** The messages that mention the member, newest first. Viewing them marks them as read. */
export function MentionsPane() {
  const { formatMessage } = useAppIntl();
  const scroller = useRef<HTMLElement>(null);
  const { channels, community } = useCommunityPage();
  const { hasNew, isLoading, markAllRead, ...found } = useTavrineMentions(community, channels);
  const mentions = useMessagesToShow(found.mentions);
  useShownMessages(mentions);
  useWhenSeen(hasNew, () => hasNew && markAllRead());
  return (
    <FeedFrame scroller={scroller} above={<SelectionBar />}>
      {mentions.length === 0 && (
        <UnlessAway relays={community?.relays}>
          <EmptyState icon={isLoading ? <Spinner /> : <AtSign />}>
            {formatMessage(isLoading ? MESSAGES.loading : MESSAGES.empty)}
          </EmptyState>
        </UnlessAway>
      )}
      <FeedList
        scroller={scroller}
        rows={mentions.map((message) => ({
          message,
          channelId: channelIdOf(message),
          startsDay: false,
          startsChannel: true,
        }))}
      />
    </FeedFrame>
  );
}
