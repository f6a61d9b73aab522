// The activity in a channel's repositories while they were attached to it.
import { compareTexts } from '#src/core/compare-texts.ts';
import type { Rumor } from '#src/core/contracts/events.ts';
import { groupBy } from '#src/core/group-by.ts';
import {
  findAttachedRepository,
  type GitComment,
  type GitStatusEvent,
  type GitWorkItem,
} from '#src/core/nostr/git-tickets.ts';
import { DELETION_KIND } from '#src/core/nostr/kinds.ts';
import type { RepositoryAddress } from '#src/core/nostr/repository-address.ts';
import { type GitAttachment, isAttachmentActiveAt } from '#src/community/protocol/rules/channel-git.ts';
import { type CiRun, collectCiRuns } from './ci-runs.ts';
import { newestRepositories } from './git-repository.ts';
import { commentIn, statusIn, ticketIn } from './parsed-events.ts';
import { gitStatusAuthors, type RepositoryStaff } from './ticket-status.ts';

interface OfTicket {
  readonly ticket: GitWorkItem;
  readonly repository: RepositoryAddress;
  /** Unix seconds. */
  readonly createdAt: number;
}

export type GitActivity =
  | (OfTicket & { readonly type: 'ticket-opened' })
  | (OfTicket & { readonly type: 'comment'; readonly comment: GitComment })
  | (OfTicket & { readonly type: 'status-change'; readonly status: GitStatusEvent })
  | (Omit<OfTicket, 'ticket'> & { readonly type: 'ci-run'; readonly run: CiRun });

export const gitActivityEvent = (activity: GitActivity): Rumor => {
  if (activity.type === 'ci-run') return activity.run.event;
  if (activity.type === 'comment') return activity.comment.event;
  return activity.type === 'status-change' ? activity.status.event : activity.ticket.event;
};
const keyOf = (activity: GitActivity): string => gitActivityEvent(activity).id;

/** Only the author of an event can delete it. */
export function withoutDeleted(events: readonly Rumor[]): readonly Rumor[] {
  const deletions = new Set(
    events.flatMap(({ kind, pubkey, tags }) =>
      kind === DELETION_KIND ? tags.flatMap(([name, id]) => (name === 'e' ? `${id}:${pubkey}` : [])) : [],
    ),
  );
  return deletions.size === 0 ? events : events.filter(({ id, pubkey }) => !deletions.has(`${id}:${pubkey}`));
}

/**
 * Newest first. Includes later activity on tickets that were opened before the repository was attached, but not the
 * tickets themselves.
 */
export function buildGitActivityFeed(
  events: readonly Rumor[],
  attachments: readonly Pick<GitAttachment, 'address' | 'attachedAt' | 'detachedAt'>[],
): readonly GitActivity[] {
  const windows = groupBy(attachments, ({ address }) => address.coordinate);
  const isActive = ({ createdAt, repository }: Pick<GitActivity, 'createdAt' | 'repository'>) =>
    windows.get(repository.coordinate)?.some((window) => isAttachmentActiveAt(window, createdAt)) ?? false;
  const standing = withoutDeleted(events);
  const announcements = newestRepositories(events);
  const staffOf = (repository: RepositoryAddress): RepositoryStaff =>
    announcements.get(repository.coordinate) ?? { owner: repository.owner, maintainers: [] };

  const tickets = new Map<string, Omit<OfTicket, 'createdAt'>>();
  for (const event of standing) {
    const ticket = ticketIn(event);
    const repository = ticket && findAttachedRepository(ticket, windows);
    if (repository) tickets.set(ticket.id, { ticket, repository });
  }
  const opened = [...tickets.values()].map((of): GitActivity => ({
    type: 'ticket-opened',
    ...of,
    createdAt: of.ticket.createdAt,
  }));
  const answers = standing.flatMap((event): GitActivity | [] => {
    const comment = commentIn(event);
    const status = comment ? undefined : statusIn(event);
    const answer = comment ?? status;
    const of = answer && tickets.get(answer.ticketId);
    if (!of) return [];
    const { createdAt } = answer;
    if (comment) return { type: 'comment', comment, ...of, createdAt };
    const counts = status && gitStatusAuthors(of.ticket, staffOf(of.repository)).has(status.author);
    return counts ? { type: 'status-change', status, ...of, createdAt } : [];
  });
  const runs = collectCiRuns(events).flatMap((run): GitActivity | [] => {
    const repository = findAttachedRepository(run, windows);
    return repository ? { type: 'ci-run', run, repository, createdAt: run.createdAt } : [];
  });
  return mergeGitActivities([...opened, ...answers, ...runs].filter(isActive));
}

/** Without duplicates, newest first. */
function mergeGitActivities(activities: readonly GitActivity[]): readonly GitActivity[] {
  const distinct = new Map(activities.map((activity) => [keyOf(activity), activity]));
  return [...distinct.values()].toSorted((a, b) => b.createdAt - a.createdAt || compareTexts(keyOf(a), keyOf(b)));
}
