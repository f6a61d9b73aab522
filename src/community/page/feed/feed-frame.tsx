import type { ReactNode } from 'react';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import type { TavrinePane } from '#src/shell/routes/panes.ts';
import { cn } from '#src/shell/ui/cn.ts';
import { wayTo } from '#src/shell/ui/lazy-part.tsx';
import { ScrollArea } from '#src/shell/ui/scroll-area.tsx';
import { useCommunityPage } from '#src/community/sync/view/community-page.ts';
import { usePageParts } from '../panes/page-parts.ts';
import { CommunityMediaPolicyProvider } from '../state/community-media-policy.tsx';

const MESSAGES = messageDescriptorMap({
  views: { id: 'ostrel.feedModes', defaultMessage: 'Feed views' },
  all: { id: 'notificationsPage.all', defaultMessage: 'All' },
  pulse: { id: 'pulse.title', defaultMessage: 'Pulse' },
  mentions: { id: 'tavrinePage.pane.mentions', defaultMessage: 'Mentions' },
  threads: { id: 'ostrel.discussions', defaultMessage: 'My discussions' },
});
const TABS = ['all', 'pulse', 'mentions', 'threads'] as const satisfies readonly TavrinePane[];

/** One view of the feed, with the way to the others. */
export function FeedFrame({ children }: { readonly children: ReactNode }) {
  const { formatMessage } = useAppIntl();
  const { community, openPane, view } = useCommunityPage();
  const { panes } = usePageParts();
  return (
    <>
      <nav aria-label={formatMessage(MESSAGES.views)} className="flex flex-none gap-1 overflow-x-auto px-3 py-1.5">
        {TABS.flatMap((tab) => (panes[tab] ? { tab, part: panes[tab] } : [])).map(({ part, tab }) => (
          <button
            key={tab}
            {...wayTo(part)}
            type="button"
            aria-pressed={tab === view}
            onClick={() => openPane(tab)}
            className={cn('pill-tab', tab === view && 'font-semibold')}
          >
            {formatMessage(MESSAGES[tab])}
          </button>
        ))}
      </nav>
      <ScrollArea aria-label={formatMessage(MESSAGES.views)} className="flex min-h-0 flex-1 flex-col pb-4">
        <CommunityMediaPolicyProvider community={community}>{children}</CommunityMediaPolicyProvider>
      </ScrollArea>
    </>
  );
}
