import { RefreshCw } from 'lucide-react';
import { type ReactNode, useState } from 'react';
import type { EventId } from '#src/core/contracts/ids.ts';
import type { GitWorkItem } from '#src/core/nostr/git-tickets.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { useMediaQuery } from '#src/shell/gestures/use-media-query.ts';
import { cn } from '#src/shell/ui/cn.ts';
import { IconButton } from '#src/shell/ui/inputs/icon-button.tsx';
import { ThreadPanelColumn } from '#src/chat/timeline/panels/thread/thread-panel-column.tsx';
import { ThreadPanel } from '#src/chat/timeline/panels/thread/thread-panel.tsx';
import { channelNameIn } from '#src/community/sync/channels/local-name.ts';
import { useCommunityPage } from '#src/community/view/community-page.ts';
import { useBackCloses } from '#src/community/view/use-back-closes.ts';
import { type TicketView, viewTickets } from '../model/ticket-view.ts';
import { useGitEvents } from '../reading/use-git-events.ts';
import { useRefreshedTicket } from '../ticket/use-refreshed-ticket.ts';
import { useTicketThread } from '../ticket/use-ticket-thread.tsx';
import { openIssue } from '../writing/git-actions.ts';
import { NewIssueDialog } from '../writing/new-issue-dialog.tsx';
import { useGitWriter } from '../writing/use-git-writer.ts';
import { aggregateProjectRepositories, describeRepositories } from './project-repositories.ts';
import { ProjectsView } from './projects-view.tsx';
import { useProjectsSync } from './use-projects-sync.ts';

const MESSAGES = messageDescriptorMap({
  refresh: { id: 'tavrinePage.projects.refresh', defaultMessage: 'Refresh repository activity' },
});
const MAX_TICKETS = 5_000;

/** The repositories of the community's channels, with their tickets. */
export function ProjectsPane() {
  const { formatMessage, locale } = useAppIntl();
  const { channels, me } = useCommunityPage();
  const attached = aggregateProjectRepositories(channels, (index) => {
    const channel = channels[index];
    return channel ? channelNameIn(channel, locale) : '';
  });
  const { events, isLoading } = useGitEvents(
    attached.map(({ address }) => address),
    { maxTickets: MAX_TICKETS },
  );
  const { isSyncing, refresh } = useProjectsSync(attached);
  const repositories = describeRepositories(attached, events);
  const tickets = viewTickets(events, new Set(attached.map(({ address }) => address.coordinate)));
  const [openId, setOpenId] = useState<EventId>();
  const writerFor = useGitWriter();
  const relaysOf = ({ repositoryAddresses }: GitWorkItem) => {
    const coordinates = new Set(repositoryAddresses.map(({ coordinate }) => coordinate));
    return [...new Set(attached.flatMap(({ address, relays }) => (coordinates.has(address.coordinate) ? relays : [])))];
  };
  return (
    <BesideTicket
      view={tickets.find(({ ticket }) => ticket.id === openId)}
      relaysOf={relaysOf}
      onClose={() => setOpenId(undefined)}
    >
      <ProjectsView
        repositories={repositories}
        tickets={tickets}
        isLoading={isLoading}
        onOpen={setOpenId}
        tools={
          <>
            {attached.length > 0 && (
              <IconButton label={formatMessage(MESSAGES.refresh)} disabled={isSyncing} onClick={refresh}>
                <RefreshCw className={cn('size-4', isSyncing && 'animate-spin')} />
              </IconButton>
            )}
            {me && repositories.length > 0 && (
              <NewIssueDialog
                repositories={repositories}
                tickets={tickets}
                onCreate={(repository, issue) => openIssue(writerFor(repository.relays), repository, issue)}
              />
            )}
          </>
        }
      />
    </BesideTicket>
  );
}

interface BesideTicketProps {
  readonly view: TicketView | undefined;
  readonly relaysOf: Parameters<typeof useTicketThread>[0];
  readonly onClose: () => void;
  readonly children: ReactNode;
}

/** Shows the open ticket beside the projects, like a thread beside a conversation. */
function BesideTicket({ children, onClose, relaysOf, view }: BesideTicketProps) {
  const ticketThread = useTicketThread(relaysOf);
  useRefreshedTicket(view, view ? relaysOf(view.ticket) : []);
  const [isExpanded, setExpanded] = useState(false);
  const hasRoomBeside = useMediaQuery('(min-width: 75rem)');
  const isOpen = view !== undefined;
  useBackCloses(onClose, isOpen);
  // Keeps the ticket visible while its pane slides out.
  const [last, setLast] = useState(view);
  if (view && view !== last) setLast(view);
  const shown = view ?? last;
  const isCovering = isOpen && (isExpanded || !hasRoomBeside);
  return (
    <div className="relative flex min-h-0 flex-1 overflow-clip">
      <div
        inert={isCovering}
        className={cn('flex min-h-0 min-w-0 flex-1 flex-col', isOpen && isExpanded && 'thread:hidden')}
      >
        {children}
      </div>
      <ThreadPanelColumn open={isOpen} expanded={isExpanded}>
        {shown && (
          <ThreadPanel
            key={shown.ticket.id}
            {...ticketThread(shown)}
            root={shown.ticket.event}
            open={isOpen}
            onClose={onClose}
            onExpandChange={setExpanded}
          />
        )}
      </ThreadPanelColumn>
    </div>
  );
}
