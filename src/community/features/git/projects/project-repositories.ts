// Collects the community's projects from the repositories of its channels, and the tickets in them.
import { groupBy } from '#src/core/group-by.ts';
import { compareTexts } from '#src/core/compare-texts.ts';
import type { Rumor } from '#src/core/contracts/events.ts';
import type { Pubkey, RelayUrl } from '#src/core/contracts/ids.ts';
import { distinct } from '#src/core/nostr/git-tickets.ts';
import type { RepositoryAddress } from '#src/core/nostr/repository-address.ts';
import { currentLocale } from '#src/i18n/translate.ts';
import { type GitAttachment, openRepositories } from '#src/community/protocol/rules/channel-git.ts';
import type { CommunityChannel } from '#src/community/protocol/types.ts';
import { activityRelays } from '../following/git-wire-inputs.ts';
import { newestRepositories } from '../model/git-repository.ts';
import type { TicketView } from '../model/ticket-view.ts';

/** A repository with the channels to which it is attached now. */
export interface AttachedRepository {
  readonly address: RepositoryAddress;
  readonly relays: readonly RelayUrl[];
  readonly channels: readonly string[];
  /** Unix seconds. */
  readonly attachedAt: number;
}

export interface ProjectRepository extends AttachedRepository {
  readonly name: string;
  readonly description: string | undefined;
  readonly cloneUrl: string | undefined;
  readonly webUrl: string | undefined;
  readonly maintainers: readonly Pubkey[];
  /** When it was announced, or else first attached. */
  readonly createdAt: number;
}

/** Each repository once, also if it is attached to several channels. */
export function aggregateProjectRepositories(
  channels: readonly Pick<CommunityChannel, 'custom'>[],
  nameOf: (index: number) => string,
): readonly AttachedRepository[] {
  const attachments = channels.flatMap((channel, index) =>
    openRepositories(channel).map((attachment) => ({ ...attachment, channel: nameOf(index) })),
  );
  const byCoordinate = groupBy(attachments, ({ address }) => address.coordinate);
  return [...byCoordinate.keys()].toSorted(compareTexts).flatMap((coordinate) => {
    const group = byCoordinate.get(coordinate) ?? [];
    const [first] = group;
    if (!first) return [];
    return {
      address: first.address,
      relays: activityRelays(group),
      channels: distinct(group.map(({ channel }) => channel)),
      attachedAt: Math.min(...group.map(({ attachedAt }: GitAttachment) => attachedAt)),
    };
  });
}

/** Adds the details from the owners' announcements. */
export function describeRepositories(
  repositories: readonly AttachedRepository[],
  events: readonly Rumor[],
): readonly ProjectRepository[] {
  const announcements = newestRepositories(events);
  return repositories.map((repository) => {
    const { address, attachedAt } = repository;
    const known = announcements.get(address.coordinate);
    return {
      ...repository,
      name: known?.name ?? address.identifier,
      description: known?.description,
      cloneUrl: known?.cloneUrls[0],
      webUrl: known?.webUrls[0],
      maintainers: known?.maintainers ?? [],
      createdAt: known?.createdAt ?? attachedAt,
    };
  });
}

export const peopleOf = ({ address, maintainers }: ProjectRepository): readonly Pubkey[] => [
  address.owner,
  ...maintainers,
];

/** Everybody involved in the projects, owners and maintainers first. */
export const projectPeople = (
  repositories: readonly ProjectRepository[],
  tickets: readonly TicketView[],
): readonly Pubkey[] => distinct([...repositories.flatMap(peopleOf), ...tickets.map(({ ticket }) => ticket.author)]);

export type ProjectTab = 'all' | 'repositories' | 'prs' | 'issues';
export type ProjectSort = 'updated' | 'name';

export const sortTickets = (tickets: readonly TicketView[], sort: ProjectSort): readonly TicketView[] =>
  tickets.toSorted(
    (a, b) =>
      (sort === 'name'
        ? a.ticket.subject.localeCompare(b.ticket.subject, currentLocale())
        : b.updatedAt - a.updatedAt) || compareTexts(a.ticket.id, b.ticket.id),
  );

export const sortRepositories = (
  repositories: readonly ProjectRepository[],
  sort: ProjectSort,
): readonly ProjectRepository[] =>
  repositories.toSorted((a, b) =>
    sort === 'name' ? a.name.localeCompare(b.name, currentLocale()) : b.createdAt - a.createdAt,
  );

/** Whether the fields contain every word of the search. */
function matchesAllWords(search: string, fields: readonly (string | undefined)[]): boolean {
  const text = fields.filter(Boolean).join('\n').toLowerCase();
  return search
    .toLowerCase()
    .split(/\s+/)
    .every((word) => text.includes(word));
}

export const repositoryMatches = (
  { address, channels, description, name }: ProjectRepository,
  search: string,
): boolean =>
  matchesAllWords(search, [name, address.identifier, description, ...channels.map((channel) => `#${channel}`)]);

export const ticketMatches = ({ ticket }: TicketView, repository: string, search: string): boolean =>
  matchesAllWords(search, [ticket.subject, ticket.content, repository, ...ticket.labels]);

/** The number of repositories and tickets that were created on each local day. Comments don't count. */
export function activityByDay(
  repositories: readonly ProjectRepository[],
  tickets: readonly TicketView[],
): ReadonlyMap<string, number> {
  const counts = new Map<string, number>();
  for (const { createdAt } of [...repositories, ...tickets.map(({ ticket }) => ticket)]) {
    const day = localDayKey(new Date(createdAt * 1000));
    counts.set(day, (counts.get(day) ?? 0) + 1);
  }
  return counts;
}

export const localDayKey = (date: Date): string =>
  [date.getFullYear(), date.getMonth() + 1, date.getDate()].map((part) => String(part).padStart(2, '0')).join('-');

const DAYS = 7;

/** The days of the last weeks, each starting on Sunday. Future days are missing. */
export function heatMapWeeks(today: Date, count: number): readonly (readonly Date[])[] {
  const sunday = today.getDate() - today.getDay();
  const dayAt = (offset: number) => new Date(today.getFullYear(), today.getMonth(), sunday + offset);
  return Array.from({ length: count }, (_, week) =>
    Array.from({ length: DAYS }, (_day, day) => dayAt((week - count + 1) * DAYS + day)).filter((day) => day <= today),
  );
}

const LEVELS = [1, 3, 6, 10];

/** From 0 for no activity to 4 for a busy day. */
export const heatLevel = (count: number): number => LEVELS.filter((least) => count >= least).length;
