import type { ReactNode, Ref } from 'react';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import type { TavrinePane } from '#src/shell/routes/panes.ts';
import { cn } from '#src/shell/ui/cn.ts';
import { wayTo } from '#src/shell/ui/parts/lazy-part.tsx';
import { ScrollArea } from '#src/shell/ui/panes/scroll-area.tsx';
import { MentionBadge } from '#src/shell/ui/status/mention-badge.tsx';
import { UnreadDot } from '#src/shell/ui/status/unread-dot.tsx';
import type { Community } from '#src/community/protocol/types.ts';
import { useCommunityPage } from '../community-page.ts';
import { useTavrineMentions } from '../read-marks/use-tavrine-mentions.ts';
import { usePageParts } from '../panes/page-parts.ts';
import { CommunityMediaPolicyProvider } from '../state/community-media-policy.tsx';
import { useParticipatedThreads } from './use-participated-threads.ts';

const MESSAGES = messageDescriptorMap({
  views: { id: 'ostrel.feedModes', defaultMessage: 'Feed views' },
  all: { id: 'notificationsPage.all', defaultMessage: 'All' },
  pulse: { id: 'pulse.title', defaultMessage: 'Pulse' },
  mentions: { id: 'tavrinePage.pane.mentions', defaultMessage: 'Mentions' },
  threads: { id: 'ostrel.discussions', defaultMessage: 'My discussions' },
  unreadMentions: { id: 'tavrinePage.unreadMentions', defaultMessage: 'You have unread mentions' },
  newThreadReplies: { id: 'tavrinePage.newThreadReplies', defaultMessage: 'New thread replies' },
});
const TABS = ['all', 'pulse', 'mentions', 'threads'] as const satisfies readonly TavrinePane[];

interface FeedFrameProps {
  /** The scroll container. */
  readonly scroller?: Ref<HTMLElement>;
  /** Stays visible while scrolling. */
  readonly above?: ReactNode;
  readonly children: ReactNode;
}

/** A view of the feed, with tabs for the others. */
export function FeedFrame({ above, children, scroller }: FeedFrameProps) {
  const { formatMessage } = useAppIntl();
  const { community, openPane, view } = useCommunityPage();
  const { panes } = usePageParts();
  return (
    <>
      <nav
        aria-label={formatMessage(MESSAGES.views)}
        className="flex flex-none gap-1 overflow-x-auto px-4 pt-2 pb-1 [scrollbar-width:none] swipes:px-3"
      >
        {TABS.flatMap((tab) => (panes[tab] ? { tab, part: panes[tab] } : [])).map(({ part, tab }) => (
          <button
            key={tab}
            {...wayTo(part)}
            type="button"
            aria-pressed={tab === view}
            onClick={() => openPane(tab)}
            className={cn('pill-tab gap-1.5 has-[[data-new]]:font-semibold', tab === view && 'font-semibold')}
          >
            {formatMessage(MESSAGES[tab])}
            {community && tab !== view && <NewMark tab={tab} community={community} />}
          </button>
        ))}
      </nav>
      {above}
      <ScrollArea
        ref={scroller}
        aria-label={formatMessage(MESSAGES.views)}
        className="flex min-h-0 flex-1 flex-col pb-4"
      >
        <CommunityMediaPolicyProvider community={community}>{children}</CommunityMediaPolicyProvider>
      </ScrollArea>
    </>
  );
}

interface NewMarkProps {
  readonly tab: (typeof TABS)[number];
  readonly community: Community;
}

/** Marks a tab that has something new. */
function NewMark({ community, tab }: NewMarkProps) {
  if (tab === 'mentions') return <MentionsMark community={community} />;
  return tab === 'threads' && <ThreadsMark community={community} />;
}

function MentionsMark({ community }: Pick<NewMarkProps, 'community'>) {
  const { formatMessage } = useAppIntl();
  const { hasNew } = useTavrineMentions(community, useCommunityPage().channels);
  return (
    hasNew && (
      <span data-new="">
        <MentionBadge label={formatMessage(MESSAGES.unreadMentions)} />
      </span>
    )
  );
}

function ThreadsMark({ community }: Pick<NewMarkProps, 'community'>) {
  const { formatMessage } = useAppIntl();
  const { hasNew } = useParticipatedThreads(community, useCommunityPage().channels);
  return (
    hasNew && (
      <span data-new="">
        <UnreadDot label={formatMessage(MESSAGES.newThreadReplies)} className="block" />
      </span>
    )
  );
}
