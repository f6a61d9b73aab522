import { CircleDot, FolderGit2, GitPullRequest, LayoutGrid, LayoutList, X } from 'lucide-react';
import { type ReactNode, useEffect, useEffectEvent, useRef, useState } from 'react';
import type { EventId } from '#src/core/contracts/ids.ts';
import { COMMON_MESSAGES } from '#src/i18n/common-messages.ts';
import { type MessageDescriptor, messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { takeLostFocus } from '#src/shell/ui/focus/focus-return.ts';
import { Button } from '#src/shell/ui/inputs/button.tsx';
import { PillTabs } from '#src/shell/ui/inputs/pill-tabs.tsx';
import { SearchField } from '#src/shell/ui/inputs/search-field.tsx';
import { SegmentedChoice } from '#src/shell/ui/inputs/segmented-choice.tsx';
import { ScrollArea } from '#src/shell/ui/panes/scroll-area.tsx';
import { RowBlocks } from '#src/shell/ui/row-blocks.tsx';
import { EmptyState } from '#src/shell/ui/status/empty-state.tsx';
import { Skeleton } from '#src/shell/ui/status/skeleton.tsx';
import { isSettled } from '../model/ticket-status.ts';
import type { TicketView } from '../model/ticket-view.ts';
import {
  type ProjectRepository,
  type ProjectSort,
  type ProjectTab,
  repositoryMatches,
  sortRepositories,
  sortTickets,
  ticketMatches,
} from './project-repositories.ts';
import { ProjectsOverview } from './projects-overview.tsx';
import { RepositoryItem } from './repository-item.tsx';
import { TICKET_ROW_HEIGHT, TicketRow } from './ticket-row.tsx';

const MESSAGES = messageDescriptorMap({
  title: { id: 'tavrinePage.pane.projects', defaultMessage: 'Projects' },
  intro: {
    id: 'tavrinePage.projects.intro',
    defaultMessage: "Browse this community's repositories and activity.",
  },
  emptyHint: {
    id: 'tavrinePage.projects.emptyHint',
    defaultMessage: "Repositories attached to this community's channels will appear here.",
  },
  showEveryRepository: { id: 'projectsView.showEveryRepository', defaultMessage: 'Show every repository' },
  clearLabelFilter: { id: 'projectsView.clearLabelFilter', defaultMessage: 'Clear the label filter' },
  sort: { id: 'projectsView.sort', defaultMessage: 'Sort' },
  sortRecent: { id: 'projectsView.sortRecent', defaultMessage: 'Recent' },
  sortName: { id: 'projectsView.sortName', defaultMessage: 'Name' },
  gridLayout: { id: 'projectsView.gridLayout', defaultMessage: 'Grid layout' },
  listLayout: { id: 'projectsView.listLayout', defaultMessage: 'List layout' },
  noProjects: { id: 'projectsView.noProjects', defaultMessage: 'No projects yet' },
  noPullRequests: { id: 'projectsView.noPullRequests', defaultMessage: 'No pull requests' },
  noPullRequestsHint: {
    id: 'projectsView.noPullRequestsHint',
    defaultMessage: 'Patches and PRs opened on this workspace will appear here.',
  },
  noIssues: { id: 'projectsView.noIssues', defaultMessage: 'No issues' },
  noIssuesHint: {
    id: 'projectsView.noIssuesHint',
    defaultMessage: 'Issues opened on this workspace will appear here.',
  },
  nothingMatches: { id: 'projectsView.nothingMatches', defaultMessage: 'Nothing matches the current filters.' },
  showAll: { id: 'projectsView.showAll', defaultMessage: 'Show all' },
  status: { id: 'projectsView.statusFilter', defaultMessage: 'Status' },
});
const TABS: Readonly<Record<ProjectTab, MessageDescriptor>> = messageDescriptorMap({
  all: { id: 'projectsView.tab.overview', defaultMessage: 'Overview' },
  repositories: { id: 'projectsView.tab.repositories', defaultMessage: 'Repositories' },
  prs: { id: 'projectsView.tab.pullRequests', defaultMessage: 'Pull Requests' },
  issues: { id: 'projectsView.tab.issues', defaultMessage: 'Issues' },
});
const STATUSES = messageDescriptorMap({
  open: { id: 'projectsView.statusFilter.open', defaultMessage: 'open' },
  closed: { id: 'projectsView.statusFilter.closed', defaultMessage: 'closed' },
  all: { id: 'projectsView.statusFilter.all', defaultMessage: 'all' },
});
const ICONS = { all: LayoutGrid, repositories: FolderGit2, prs: GitPullRequest, issues: CircleDot };

interface Filters {
  readonly status: keyof typeof STATUSES;
  readonly label: string | undefined;
  /** The coordinate of the repository to which the list is limited. */
  readonly repository: string | undefined;
  readonly search: string;
}
const OPEN_ONES: Filters = { status: 'open', label: undefined, repository: undefined, search: '' };
const EVERYTHING: Filters = { ...OPEN_ONES, status: 'all' };

export interface ProjectsViewProps {
  readonly repositories: readonly ProjectRepository[];
  readonly tickets: readonly TicketView[];
  readonly isLoading: boolean;
  readonly onOpen: (id: EventId) => void;
  /** Shown beside the heading. */
  readonly tools: ReactNode;
}

/** Repositories with their issues, pull requests and people. */
export function ProjectsView({ isLoading, onOpen, repositories, tickets, tools }: ProjectsViewProps) {
  const { formatMessage } = useAppIntl();
  const [tab, setTab] = useState<ProjectTab>('all');
  const [isGrid, setGrid] = useState(true);
  const [sort, setSort] = useState<ProjectSort>('updated');
  const [filters, setFilters] = useState(OPEN_ONES);
  const area = useRef<HTMLElement>(null);
  useSearchKey(area);
  useEffect(() => takeLostFocus(area.current), []);

  const { label, search, status } = filters;
  const selected = repositories.find(({ address }) => address.coordinate === filters.repository);
  const inScope = selected
    ? tickets.filter(({ repository }) => repository.coordinate === selected.address.coordinate)
    : tickets;
  const nameOf = ({ repository: { coordinate } }: TicketView) =>
    repositories.find(({ address }) => address.coordinate === coordinate)?.name ?? '';
  const isTicketTab = tab === 'issues' || tab === 'prs';
  const isOfTab = ({ ticket }: TicketView) => (ticket.type === 'issue') === (tab === 'issues');
  const shownTickets = sortTickets(
    inScope.filter(
      (view) =>
        isOfTab(view) &&
        (status === 'all' || isSettled(view.status) === (status === 'closed')) &&
        (!label || view.ticket.labels.includes(label)) &&
        ticketMatches(view, nameOf(view), search),
    ),
    sort,
  );
  const shownRepositories = sortRepositories(
    repositories.filter((repository) => repositoryMatches(repository, search)),
    sort,
  );
  const isNothingShown = (isTicketTab ? shownTickets : shownRepositories).length === 0;
  const filter = (change: Partial<Filters>) => setFilters({ ...filters, ...change });

  const row = (view: TicketView, onChooseLabel: (label: string) => void) => (
    <TicketRow key={view.ticket.id} view={view} repository={nameOf(view)} {...{ onChooseLabel, onOpen }} />
  );
  const body = () => {
    if (isLoading) {
      return (
        <div className="grid gap-3 [grid-template-columns:repeat(auto-fill,minmax(16rem,1fr))]">
          {['a', 'b', 'c', 'd'].map((key) => (
            <Skeleton key={key} className="h-32 rounded-sm" />
          ))}
        </div>
      );
    }
    if (repositories.length === 0) {
      return (
        <EmptyState icon={<FolderGit2 />}>
          {formatMessage(MESSAGES.noProjects)}. {formatMessage(MESSAGES.emptyHint)}
        </EmptyState>
      );
    }
    if (tab === 'all') {
      return (
        <ProjectsOverview
          repositories={selected ? [selected] : repositories}
          tickets={inScope}
          onTab={setTab}
          row={(view) =>
            row(view, (chosen) => {
              filter({ label: chosen, status: 'all' });
              setTab(view.ticket.type === 'issue' ? 'issues' : 'prs');
            })
          }
        />
      );
    }
    if (isTicketTab && !tickets.some(isOfTab)) {
      return (
        <EmptyState icon={tab === 'issues' ? <CircleDot /> : <GitPullRequest />}>
          {formatMessage(tab === 'issues' ? MESSAGES.noIssues : MESSAGES.noPullRequests)}.{' '}
          {formatMessage(tab === 'issues' ? MESSAGES.noIssuesHint : MESSAGES.noPullRequestsHint)}
        </EmptyState>
      );
    }
    if (isNothingShown) {
      return (
        <EmptyState
          icon={<FolderGit2 />}
          action={<Button onClick={() => setFilters(EVERYTHING)}>{formatMessage(MESSAGES.showAll)}</Button>}
        >
          {formatMessage(MESSAGES.nothingMatches)}
        </EmptyState>
      );
    }
    if (isTicketTab) {
      return (
        <div>
          <RowBlocks items={shownTickets} rowHeight={TICKET_ROW_HEIGHT} rowsStay>
            {(view) => row(view, (chosen) => filter({ label: chosen === label ? undefined : chosen }))}
          </RowBlocks>
        </div>
      );
    }
    return (
      <ul
        className={
          isGrid
            ? 'grid gap-3 [grid-template-columns:repeat(auto-fill,minmax(min(18rem,100%),1fr))]'
            : 'grid grid-cols-1 gap-2'
        }
      >
        {shownRepositories.map((repository) => {
          const { coordinate } = repository.address;
          const repositoryTickets = tickets.filter((view) => view.repository.coordinate === coordinate);
          const issues = repositoryTickets.filter(({ ticket }) => ticket.type === 'issue').length;
          return (
            <RepositoryItem
              key={coordinate}
              repository={repository}
              counts={{ issues, pullRequests: repositoryTickets.length - issues }}
              isCard={isGrid}
              isSelected={repository === selected}
              onToggle={() => {
                filter({ repository: repository === selected ? undefined : coordinate });
                setTab('all');
              }}
            />
          );
        })}
      </ul>
    );
  };

  return (
    <ScrollArea
      ref={area}
      aria-label={formatMessage(MESSAGES.title)}
      className="flex min-h-0 flex-1 flex-col gap-4 p-4 swipes:p-3"
    >
      <header className="flex flex-wrap items-center justify-between gap-3">
        <p className="min-w-0 text-sm text-muted-foreground">{formatMessage(MESSAGES.intro)}</p>
        <div className="flex items-center gap-2">{tools}</div>
      </header>
      <PillTabs
        tabs={(Object.keys(TABS) as ProjectTab[]).map((id) => {
          const Icon = ICONS[id];
          return { id, icon: <Icon aria-hidden className="size-4" />, label: formatMessage(TABS[id]) };
        })}
        value={tab}
        onChange={setTab}
        className="-mx-1 flex-none"
      />
      {(tab !== 'all' || selected) && (
        <div className="flex flex-wrap items-center gap-2">
          {selected && (
            <FilterChip
              text={selected.name}
              label={formatMessage(MESSAGES.showEveryRepository)}
              onClear={() => filter({ repository: undefined })}
            />
          )}
          {isTicketTab && label && (
            <FilterChip
              text={label}
              label={formatMessage(MESSAGES.clearLabelFilter)}
              onClear={() => filter({ label: undefined })}
            />
          )}
          {tab !== 'all' && (
            <SearchField
              className="min-w-48 flex-1"
              placeholder={formatMessage(COMMON_MESSAGES.search)}
              value={search}
              onChange={(text) => filter({ search: text })}
            />
          )}
          {isTicketTab && (
            <SegmentedChoice
              label={formatMessage(MESSAGES.status)}
              value={status}
              onChange={(next) => filter({ status: next })}
              options={(['open', 'closed', 'all'] as const).map((value) => ({
                value,
                label: <span className="first-letter:uppercase">{formatMessage(STATUSES[value])}</span>,
              }))}
            />
          )}
          {tab !== 'all' && (
            <SegmentedChoice
              label={formatMessage(MESSAGES.sort)}
              value={sort}
              onChange={setSort}
              options={[
                { value: 'updated', label: formatMessage(MESSAGES.sortRecent) },
                { value: 'name', label: formatMessage(MESSAGES.sortName) },
              ]}
            />
          )}
          {tab === 'repositories' && (
            <SegmentedChoice
              label={formatMessage(isGrid ? MESSAGES.gridLayout : MESSAGES.listLayout)}
              value={isGrid ? 'grid' : 'list'}
              onChange={(layout) => setGrid(layout === 'grid')}
              options={[
                {
                  value: 'grid',
                  label: <LayoutGrid aria-label={formatMessage(MESSAGES.gridLayout)} className="size-4" />,
                },
                {
                  value: 'list',
                  label: <LayoutList aria-label={formatMessage(MESSAGES.listLayout)} className="size-4" />,
                },
              ]}
            />
          )}
        </div>
      )}
      {body()}
    </ScrollArea>
  );
}

interface FilterChipProps {
  readonly text: string;
  readonly label: string;
  readonly onClear: () => void;
}

const FilterChip = ({ label, onClear, text }: FilterChipProps) => (
  <button
    type="button"
    aria-label={`${text}: ${label}`}
    data-tip={label}
    className="pill flex max-w-60 items-center gap-1 touch:min-h-9"
    onClick={onClear}
  >
    <span className="truncate">{text}</span>
    <X aria-hidden className="size-3.5 flex-none" />
  </button>
);

const TYPED_IN = 'input, textarea, select, [contenteditable]:not([contenteditable=false])';

/** The slash key moves the focus to the search, unless the user is typing. */
function useSearchKey(area: { readonly current: HTMLElement | null }): void {
  const press = useEffectEvent((event: KeyboardEvent) => {
    if (event.key !== '/' || event.metaKey || event.ctrlKey || event.altKey) return;
    if (event.target instanceof Element && event.target.closest(TYPED_IN)) return;
    const field = area.current?.querySelector<HTMLElement>('input[type=search]');
    if (!field || document.querySelector('[role=dialog]')) return;
    event.preventDefault();
    field.focus();
  });
  useEffect(() => {
    const listener = (event: KeyboardEvent) => press(event);
    document.addEventListener('keydown', listener);
    return () => document.removeEventListener('keydown', listener);
  }, []);
}
