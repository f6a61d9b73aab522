import { Copy, ExternalLink } from 'lucide-react';
import { formatRelativeAge } from '#src/core/age-format.ts';
import { nowSeconds } from '#src/core/clock.ts';
import { AppMessage } from '#src/i18n/app-message.tsx';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { cn } from '#src/shell/ui/cn.ts';
import { IconButton } from '#src/shell/ui/inputs/icon-button.tsx';
import { copyOrToast } from '#src/shell/ui/toasts/copy-or-toast.ts';
import { toast } from '#src/shell/ui/toasts/toast.ts';
import { PersonAvatar } from '#src/chat/timeline/message/person-avatar.tsx';
import { peopleOf, type ProjectRepository } from './project-repositories.ts';

const MESSAGES = messageDescriptorMap({
  showActivity: { id: 'projectsView.showRepoActivity', defaultMessage: 'Show {name} activity' },
  viewOnWeb: { id: 'projectsView.viewOnWeb', defaultMessage: 'View on web' },
  copyCloneUrl: { id: 'projectsView.copyCloneUrl', defaultMessage: 'Copy clone URL' },
  cloneUrlCopied: { id: 'projectsView.cloneUrlCopied', defaultMessage: 'Clone URL copied' },
  fallback: { id: 'projectsView.repoFallbackDescription', defaultMessage: 'A shared space for git work.' },
  prs: { id: 'projectsView.statsPrs', defaultMessage: '{count, plural, one {<n>#</n> PR} other {<n>#</n> PRs}}' },
  issues: {
    id: 'projectsView.statsIssues',
    defaultMessage: '{count, plural, one {<n>#</n> issue} other {<n>#</n> issues}}',
  },
  prCount: { id: 'projectsView.prCount', defaultMessage: '{count, plural, one {# PR} other {# PRs}}' },
  issueCount: { id: 'projectsView.issueCount', defaultMessage: '{count, plural, one {# issue} other {# issues}}' },
});
const MAX_AVATARS = 5;

export interface RepositoryItemProps {
  readonly repository: ProjectRepository;
  readonly counts: { readonly issues: number; readonly pullRequests: number };
  readonly isCard: boolean;
  readonly isSelected: boolean;
  readonly onToggle: () => void;
}

/** A repository, as a card in a grid or a row in a list. */
export function RepositoryItem({ counts, isCard, isSelected, onToggle, repository }: RepositoryItemProps) {
  const { formatMessage } = useAppIntl();
  const { channels, cloneUrl, createdAt, description, name, webUrl } = repository;
  const people = peopleOf(repository);
  const places = channels.map((channel) => `#${channel}`).join(' · ');
  const text = description ?? formatMessage(MESSAGES.fallback);
  const emphasised = (parts: React.ReactNode[]) => <b className="num text-foreground">{parts}</b>;
  const copy = async () => {
    if (cloneUrl && (await copyOrToast(cloneUrl))) toast({ title: formatMessage(MESSAGES.cloneUrlCopied) });
  };
  return (
    <li
      className={cn(
        'relative grid grid-cols-1 content-start gap-2 rounded-sm border border-line p-3 hover:bg-wash',
        isSelected && 'border-primary',
      )}
    >
      <div className="flex items-start gap-2">
        <div className="min-w-0 flex-1">
          {/* Clicks anywhere on the card reach this button, except on elements above it. */}
          <button
            type="button"
            aria-label={formatMessage(MESSAGES.showActivity, { name })}
            aria-pressed={isSelected}
            className="block max-w-full truncate font-semibold after:absolute after:inset-0"
            onClick={onToggle}
          >
            {name}
          </button>
          <p className="truncate text-sm text-muted-foreground">{isCard ? places : [places, text].join(' · ')}</p>
        </div>
        <span className="flex-none text-xs text-muted-foreground">{formatRelativeAge(createdAt, nowSeconds())}</span>
        <span className="relative -my-1 flex flex-none">
          {webUrl && (
            <a
              href={webUrl}
              target="_blank"
              rel="noopener noreferrer"
              aria-label={formatMessage(MESSAGES.viewOnWeb)}
              data-tip={formatMessage(MESSAGES.viewOnWeb)}
              className="icon-btn"
            >
              <ExternalLink className="size-4" />
            </a>
          )}
          {cloneUrl && (
            <IconButton label={formatMessage(MESSAGES.copyCloneUrl)} onClick={() => void copy()}>
              <Copy className="size-4" />
            </IconButton>
          )}
        </span>
      </div>
      {isCard && <p className="line-clamp-2 text-sm wrap-anywhere">{text}</p>}
      <div className="flex flex-wrap items-center gap-3 text-sm text-muted-foreground">
        <span className="flex items-center -space-x-1.5">
          {people.slice(0, MAX_AVATARS).map((pubkey) => (
            <PersonAvatar key={pubkey} pubkey={pubkey} className="size-6" withName />
          ))}
          {people.length > MAX_AVATARS && <span className="num ps-2.5">+{people.length - MAX_AVATARS}</span>}
        </span>
        <span>
          <AppMessage {...MESSAGES.prs} values={{ count: counts.pullRequests, n: emphasised }} />
        </span>
        <span>
          <AppMessage {...MESSAGES.issues} values={{ count: counts.issues, n: emphasised }} />
        </span>
      </div>
      {counts.pullRequests + counts.issues > 0 && (
        <div className="relative flex h-1 gap-0.5">
          <span
            className="bg-primary"
            style={{ flexGrow: counts.pullRequests }}
            data-tip={formatMessage(MESSAGES.prCount, { count: counts.pullRequests })}
          />
          <span
            className="bg-current/40"
            style={{ flexGrow: counts.issues }}
            data-tip={formatMessage(MESSAGES.issueCount, { count: counts.issues })}
          />
        </div>
      )}
    </li>
  );
}
