import { groupBy } from '#src/core/group-by.ts';
import { compareTexts } from '#src/core/compare-texts.ts';
import type { Rumor } from '#src/core/contracts/events.ts';
import { findAttachedRepository, type GitComment, type GitWorkItem } from '#src/core/nostr/git-tickets.ts';
import type { RepositoryAddress } from '#src/core/nostr/repository-address.ts';
import { withoutDeleted } from './git-activities.ts';
import { newestRepositories } from './git-repository.ts';
import { commentIn, statusIn, ticketIn } from './parsed-events.ts';
import { gitStatusName, latestTicketStatus, type RepositoryStaff, type TicketStatusName } from './ticket-status.ts';

/** The current state of a ticket, with its comments. */
export interface TicketView {
  readonly ticket: GitWorkItem;
  readonly repository: RepositoryAddress;
  readonly staff: RepositoryStaff;
  readonly status: TicketStatusName;
  /** Oldest first. */
  readonly comments: readonly GitComment[];
  /** Unix seconds of the latest activity. */
  readonly updatedAt: number;
}

/** The tickets of the attached repositories. */
export function viewTickets(
  events: readonly Rumor[],
  attached: { has: (coordinate: string) => boolean },
): readonly TicketView[] {
  const standing = withoutDeleted(events);
  const announcements = newestRepositories(events);
  const comments = groupBy(
    standing.flatMap((event) => commentIn(event) ?? []),
    ({ ticketId }) => ticketId,
  );
  const statuses = groupBy(
    standing.flatMap((event) => statusIn(event) ?? []),
    ({ ticketId }) => ticketId,
  );
  return standing.flatMap((event) => {
    const ticket = ticketIn(event);
    const repository = ticket && findAttachedRepository(ticket, attached);
    if (!repository) return [];
    const { owner } = repository;
    const staff = { owner, maintainers: announcements.get(repository.coordinate)?.maintainers ?? [] };
    const status = latestTicketStatus(ticket, staff, statuses.get(ticket.id) ?? []);
    const ticketComments = (comments.get(ticket.id) ?? []).toSorted(
      (a, b) => a.createdAt - b.createdAt || compareTexts(a.id, b.id),
    );
    return {
      ticket,
      repository,
      staff,
      status: gitStatusName(status?.kind, ticket.kind),
      comments: ticketComments,
      updatedAt: Math.max(ticket.createdAt, status?.createdAt ?? 0, ticketComments.at(-1)?.createdAt ?? 0),
    };
  });
}
