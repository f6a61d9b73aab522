import { Bookmark, BookmarkCheck } from 'lucide-react';
import type { ChannelId } from '#src/core/contracts/ids.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { DropdownMenuItem } from '#src/shell/ui/menus/dropdown-menu.tsx';
import { TOPIC_TEXTS } from './topic-messages.ts';
import { useTopicSubscriptions } from './use-topic-subscriptions.ts';

/** Followed topics are listed in the channel column. */
export function FollowTopicItem({ topicId }: { readonly topicId: ChannelId }) {
  const { formatMessage } = useAppIntl();
  const { isSubscribed, setSubscribed } = useTopicSubscriptions();
  const isFollowed = isSubscribed(topicId);
  return (
    <DropdownMenuItem onSelect={() => setSubscribed(topicId, !isFollowed)}>
      {isFollowed ? <BookmarkCheck /> : <Bookmark />}
      {formatMessage(isFollowed ? TOPIC_TEXTS.unfollow : TOPIC_TEXTS.follow)}
    </DropdownMenuItem>
  );
}
