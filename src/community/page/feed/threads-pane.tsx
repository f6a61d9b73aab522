import { MessageSquareReply } from 'lucide-react';
import { useState } from 'react';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { useNavigate } from '#src/shell/routes/router.tsx';
import { buildRoutePath } from '#src/shell/routes/route-path.ts';
import { EmptyState } from '#src/shell/ui/status/empty-state.tsx';
import { Spinner } from '#src/shell/ui/status/spinner.tsx';
import { UnreadDot } from '#src/shell/ui/status/unread-dot.tsx';
import { UnlessAway } from '#src/shell/ui/status/unless-away.tsx';
import { useMessagesToShow } from '#src/chat/timeline/list/hidden/use-messages-to-show.ts';
import { isTombstoneRow } from '#src/chat/timeline/list/threads/tombstone.ts';
import { useParticipatedThreads } from '#src/community/view/feed/use-participated-threads.ts';
import { MissingParentLine } from '#src/chat/timeline/message/reply-line.tsx';
import { ThreadSummary } from '#src/chat/timeline/message/thread-summary.tsx';
import { SelectionBar } from '#src/community/features/choosing/selection-bar.tsx';
import type { Community } from '#src/community/protocol/types.ts';
import { useCommunityPage } from '#src/community/view/community-page.ts';
import { useWhenSeen } from '#src/chat/read-marks/use-when-seen.ts';
import { AggregateMessage, ChannelHeading } from '#src/community/view/feed/aggregate-message.tsx';
import { FeedFrame } from '#src/community/view/feed/feed-frame.tsx';
import { useShownMessages } from '#src/community/view/shown-messages.ts';

const MESSAGES = messageDescriptorMap({
  loading: { id: 'tavrinePage.threads.loading', defaultMessage: 'Loading threads…' },
  empty: {
    id: 'tavrinePage.threads.empty',
    defaultMessage: 'No threads yet. Threads you start or reply in will show up here.',
  },
  newReplies: { id: 'tavrinePage.threads.newReplies', defaultMessage: 'New replies' },
});

/** The threads in which the member has written, latest first. */
export function ThreadsPane() {
  const { community } = useCommunityPage();
  return <FeedFrame above={<SelectionBar />}>{community && <Threads community={community} />}</FeedFrame>;
}

function Threads({ community }: { readonly community: Community }) {
  const { formatMessage } = useAppIntl();
  const navigate = useNavigate();
  const { channels, communityId } = useCommunityPage();
  const { hasNew, isLoading, markAllRead, ...found } = useParticipatedThreads(community, channels);
  const shown = useMessagesToShow(found.threads.map(({ root }) => root));
  useShownMessages(shown);
  const roots = new Set(shown);
  const threads = found.threads.filter(({ root }) => roots.has(root));
  // Viewing the threads marks them as read, but new ones stay highlighted until the member leaves.
  const [keptNew, setKeptNew] = useState<ReadonlySet<string>>(new Set());
  const unkept = threads.filter((thread) => thread.hasNew && !keptNew.has(thread.root.id));
  if (unkept.length > 0) setKeptNew(new Set([...keptNew, ...unkept.map(({ root }) => root.id)]));
  useWhenSeen(hasNew, () => hasNew && markAllRead());
  if (threads.length === 0) {
    return (
      <UnlessAway relays={community.relays}>
        <EmptyState icon={isLoading ? <Spinner /> : <MessageSquareReply />}>
          {formatMessage(isLoading ? MESSAGES.loading : MESSAGES.empty)}
        </EmptyState>
      </UnlessAway>
    );
  }
  return threads.map(({ channelIdHex, lastReplyAt, participants, replyCount, root }) => {
    const open = () =>
      void navigate(buildRoutePath({ kind: 'tavrine', communityId, channelId: channelIdHex, threadRoot: root.id }));
    return (
      <article key={root.id}>
        <ChannelHeading
          channel={channels.find(({ idHex }) => idHex === channelIdHex)}
          mark={keptNew.has(root.id) && <UnreadDot label={formatMessage(MESSAGES.newReplies)} />}
        />
        {isTombstoneRow(root) ? (
          <MissingParentLine onClick={open} />
        ) : (
          <AggregateMessage message={root} onJump={open} />
        )}
        <div className="ps-16 swipes:ps-15">
          <ThreadSummary count={replyCount} participants={participants} lastReplyAt={lastReplyAt} onClick={open} />
        </div>
      </article>
    );
  });
}
