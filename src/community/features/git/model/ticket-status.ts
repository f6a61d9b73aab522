import { compareTexts } from '#src/core/compare-texts.ts';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import { GIT_ISSUE_KIND, GIT_STATUS_KINDS, type GitStatusKind } from '#src/core/nostr/git-kinds.ts';
import type { GitStatusEvent, GitWorkItem } from '#src/core/nostr/git-tickets.ts';

const [OPEN, APPLIED, CLOSED, DRAFT] = GIT_STATUS_KINDS;

export const STATUS_KINDS = { open: OPEN, applied: APPLIED, closed: CLOSED, draft: DRAFT } as const;

export type TicketStatusName = 'open' | 'draft' | 'closed' | 'merged' | 'resolved';

/** The owner and maintainers of a repository. */
export interface RepositoryStaff {
  readonly owner: Pubkey;
  readonly maintainers: readonly Pubkey[];
}

export const isSettled = (status: TicketStatusName): boolean => status !== 'open' && status !== 'draft';

/** A ticket without a status is open. */
export function gitStatusName(status: GitStatusKind | undefined, ticketKind: number): TicketStatusName {
  if (status === CLOSED) return 'closed';
  if (status === DRAFT) return 'draft';
  if (status === APPLIED) return ticketKind === GIT_ISSUE_KIND ? 'resolved' : 'merged';
  return 'open';
}

/** The authors who can change the ticket's status. */
export const gitStatusAuthors = (
  { author }: Pick<GitWorkItem, 'author'>,
  { maintainers, owner }: RepositoryStaff,
): ReadonlySet<Pubkey> => new Set([author, owner, ...maintainers]);

/** The latest status by an author who can change it. */
export function latestTicketStatus(
  ticket: GitWorkItem,
  repository: RepositoryStaff,
  statuses: readonly GitStatusEvent[],
): GitStatusEvent | undefined {
  const authors = gitStatusAuthors(ticket, repository);
  return statuses
    .filter(({ author, ticketId }) => ticketId === ticket.id && authors.has(author))
    .toSorted((a, b) => b.createdAt - a.createdAt || compareTexts(a.event.id, b.event.id))[0];
}
