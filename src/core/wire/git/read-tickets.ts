// Reads all tickets of git repositories from one relay, with their comments and statuses.
import { chunksOf } from '../../chunks-of.ts';
import type { NostrEvent, NostrFilter } from '../../contracts/events.ts';
import type { RelayClient } from '../../contracts/relay.ts';
import type { EventStore } from '../../contracts/store.ts';
import { gitScope } from '../../names/wire-scopes.ts';
import { GIT_COMMENT_KIND, GIT_REPOSITORY_KIND, GIT_ROOT_KINDS, GIT_STATUS_KINDS } from '../../nostr/git-kinds.ts';
import {
  findAttachedRepository,
  parseGitComment,
  parseGitStatusEvent,
  parseGitWorkItem,
} from '../../nostr/git-tickets.ts';
import { DELETION_KIND } from '../../nostr/kinds.ts';
import type { RepositoryAddress } from '../../nostr/repository-address.ts';
import { askWithin, readInPages } from '../../relay/read-in-pages.ts';
import { announceWireScopes } from '../../store/wire-bus.ts';

export interface TicketReader {
  readonly relay: Pick<RelayClient, 'req'>;
  readonly store: Pick<EventStore, 'event'>;
  readonly signal?: AbortSignal | undefined;
}

/** The most events that a request names. */
const IDS_A_REQUEST = 100;
const PAGE_EVENTS = 500;

/** Reads the owners' announcements of these repositories. */
export const readAnnouncements = (reader: TicketReader, addresses: readonly RepositoryAddress[]): Promise<void> =>
  keepPages(
    reader,
    {
      kinds: [GIT_REPOSITORY_KIND],
      authors: [...new Set(addresses.map(({ owner }) => owner))],
      '#d': addresses.map(({ identifier }) => identifier),
    },
    ({ pubkey, tags }) =>
      addresses.find(
        ({ identifier, owner }) =>
          owner === pubkey && tags.some(([name, value]) => name === 'd' && value === identifier),
      )?.coordinate,
  );

/** Reads the issues and patches of these repositories. */
export function readTickets(reader: TicketReader, coordinates: readonly string[], sinceSecs?: number): Promise<void> {
  const attached = new Set(coordinates);
  const filter = { kinds: GIT_ROOT_KINDS, '#a': coordinates, ...(sinceSecs !== undefined && { since: sinceSecs }) };
  return keepPages(reader, filter, (event) => {
    const ticket = parseGitWorkItem(event);
    return ticket && findAttachedRepository(ticket, attached)?.coordinate;
  });
}

/**
 * Reads the comments and statuses of these tickets, and deletions of them. `coordinates` has the repository of each
 * ticket.
 */
export async function readAnswers(reader: TicketReader, coordinates: ReadonlyMap<string, string>): Promise<void> {
  const answered = new Map(coordinates);
  for (const ids of inRequests([...coordinates.keys()])) {
    for (const filter of answerFilters(ids)) {
      await keepPages(reader, filter, (event) => {
        const answer = parseGitComment(event) ?? parseGitStatusEvent(event);
        const coordinate = answer && coordinates.get(answer.ticketId);
        if (coordinate) answered.set(event.id, coordinate);
        return coordinate;
      });
    }
  }
  for (const ids of inRequests([...answered.keys()])) {
    await keepPages(reader, { kinds: [DELETION_KIND], '#e': ids }, ({ tags }) => {
      const [, id = ''] = tags.find(([name, id = '']) => name === 'e' && answered.has(id)) ?? [];
      return answered.get(id);
    });
  }
}

export const answerFilters = (ids: readonly string[]): readonly NostrFilter[] => [
  { kinds: [GIT_COMMENT_KIND], '#E': ids },
  { kinds: GIT_STATUS_KINDS, '#e': ids },
];

export const inRequests = <Item>(items: readonly Item[]): readonly (readonly Item[])[] =>
  chunksOf(items, IDS_A_REQUEST);

/** Stores the events that belong to a repository, and announces the change after each page. */
const keepPages = (
  { relay, signal, store }: TicketReader,
  filter: NostrFilter,
  coordinateOf: (event: NostrEvent) => string | undefined,
): Promise<void> =>
  readInPages(askWithin(relay, signal), {
    filter: { ...filter, limit: PAGE_EVENTS },
    async onPage(events) {
      const scopes = new Set<string>();
      const own = events.filter((event) => {
        const coordinate = coordinateOf(event);
        if (coordinate) scopes.add(gitScope(coordinate));
        return coordinate !== undefined;
      });
      await Promise.all(own.map(async (event) => store.event(event)));
      if (scopes.size > 0) announceWireScopes(scopes);
    },
  });
