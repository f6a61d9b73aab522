import type { ReactNode } from 'react';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { PersonAvatar } from '#src/chat/timeline/message/person-avatar.tsx';
import type { TicketView } from '../model/ticket-view.ts';
import { ContributionHeatMap } from './contribution-heat-map.tsx';
import {
  activityByDay,
  type ProjectRepository,
  projectPeople,
  type ProjectTab,
  sortTickets,
} from './project-repositories.ts';

const MESSAGES = messageDescriptorMap({
  repositories: { id: 'projectsView.statRepositories', defaultMessage: 'Repositories' },
  pullRequests: { id: 'projectsView.statPullRequests', defaultMessage: 'Pull requests' },
  issues: { id: 'projectsView.statIssues', defaultMessage: 'Issues' },
  people: { id: 'projectsView.people', defaultMessage: 'People' },
  recentActivity: { id: 'projectsView.recentActivity', defaultMessage: 'Recent activity' },
  noActivity: { id: 'projectsView.noActivity', defaultMessage: 'No activity yet.' },
  noPeople: { id: 'projectsView.noPeople', defaultMessage: 'No people yet.' },
});
const MAX_RECENT = 20;
const MAX_AVATARS = 18;

interface ProjectsOverviewProps {
  readonly repositories: readonly ProjectRepository[];
  readonly tickets: readonly TicketView[];
  readonly onTab: (tab: ProjectTab) => void;
  readonly row: (view: TicketView) => ReactNode;
}

/** A summary of the projects. */
export function ProjectsOverview({ onTab, repositories, row, tickets }: ProjectsOverviewProps) {
  const { formatMessage } = useAppIntl();
  const people = projectPeople(repositories, tickets);
  const issues = tickets.filter(({ ticket }) => ticket.type === 'issue').length;
  const recent = sortTickets(tickets, 'updated').slice(0, MAX_RECENT);
  return (
    <>
      <div className="grid grid-cols-2 gap-2 md:grid-cols-4">
        <StatTile
          label={formatMessage(MESSAGES.repositories)}
          count={repositories.length}
          onClick={() => onTab('repositories')}
        />
        <StatTile
          label={formatMessage(MESSAGES.pullRequests)}
          count={tickets.length - issues}
          onClick={() => onTab('prs')}
        />
        <StatTile label={formatMessage(MESSAGES.issues)} count={issues} onClick={() => onTab('issues')} />
        <StatTile label={formatMessage(MESSAGES.people)} count={people.length} />
      </div>
      <section className="grid grid-cols-1 gap-2">
        <h2 className="font-semibold">{formatMessage(MESSAGES.recentActivity)}</h2>
        {recent.length > 0 ? (
          <ul className="-mx-2">{recent.map(row)}</ul>
        ) : (
          <p className="text-sm text-muted-foreground">{formatMessage(MESSAGES.noActivity)}</p>
        )}
      </section>
      <section className="grid grid-cols-1 gap-2">
        <h2 className="font-semibold">{formatMessage(MESSAGES.people)}</h2>
        <div className="flex flex-wrap gap-1.5">
          {people.slice(0, MAX_AVATARS).map((pubkey) => (
            <PersonAvatar key={pubkey} pubkey={pubkey} className="size-8" withName />
          ))}
          {people.length === 0 && <p className="text-sm text-muted-foreground">{formatMessage(MESSAGES.noPeople)}</p>}
        </div>
      </section>
      <ContributionHeatMap counts={activityByDay(repositories, tickets)} />
    </>
  );
}

interface StatTileProps {
  readonly label: string;
  readonly count: number;
  readonly onClick?: () => void;
}

function StatTile({ count, label, onClick }: StatTileProps) {
  const content = (
    <>
      <span className="num text-2xl font-semibold">{count}</span>
      <span className="text-sm text-muted-foreground">{label}</span>
    </>
  );
  const classes = 'grid justify-items-start rounded-sm border border-line p-3 text-start';
  if (!onClick) return <div className={classes}>{content}</div>;
  return (
    <button type="button" className={`${classes} hover:bg-wash`} onClick={onClick}>
      {content}
    </button>
  );
}
