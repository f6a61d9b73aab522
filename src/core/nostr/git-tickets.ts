// Issues and patches of git repositories, with their comments and statuses (NIP-34, NIP-22). Anyone can publish these,
// so the parsers return `undefined` for invalid events.
import type { Rumor } from '../contracts/events.ts';
import { type EventId, parseEventId, parsePubkey, type Pubkey, type RelayUrl } from '../contracts/ids.ts';
import { GIT_COMMENT_KIND, GIT_ISSUE_KIND, GIT_PATCH_KIND, GIT_STATUS_KINDS, type GitStatusKind } from './git-kinds.ts';
import { normalizeRelayHints, parseRepositoryAddress, type RepositoryAddress } from './repository-address.ts';
import { type Tags, tagValue } from './tags.ts';

type TicketKind = typeof GIT_ISSUE_KIND | typeof GIT_PATCH_KIND;

export interface TicketRepository extends RepositoryAddress {
  readonly relayHint?: RelayUrl | undefined;
}

/** An issue or a proposed change. */
export interface GitWorkItem {
  readonly event: Rumor;
  readonly id: EventId;
  readonly kind: TicketKind;
  readonly type: 'issue' | 'pull-request';
  readonly subject: string;
  readonly content: string;
  readonly labels: readonly string[];
  /** In the order of the event's tags. */
  readonly repositoryAddresses: readonly TicketRepository[];
  readonly author: Pubkey;
  /** Unix seconds. */
  readonly createdAt: number;
}

export interface GitStatusEvent {
  readonly event: Rumor;
  readonly kind: GitStatusKind;
  readonly ticketId: EventId;
  readonly author: Pubkey;
  readonly createdAt: number;
}

export interface GitComment {
  readonly event: Rumor;
  readonly id: EventId;
  readonly ticketId: EventId;
  readonly content: string;
  readonly author: Pubkey;
  readonly createdAt: number;
}

const NO_SUBJECT = '(no subject)';

export const isGitTicketKind = (kind: number): kind is TicketKind => kind === GIT_ISSUE_KIND || kind === GIT_PATCH_KIND;

export function parseGitWorkItem(event: Rumor): GitWorkItem | undefined {
  const { content, created_at: createdAt, kind, tags } = event;
  if (!isGitTicketKind(kind)) return undefined;
  const [id, author] = [parseEventId(event.id), parsePubkey(event.pubkey)];
  if (!id || !author) return undefined;
  const firstLine = content.split('\n').find((line) => line.trim());
  return {
    event,
    id,
    kind,
    type: kind === GIT_ISSUE_KIND ? 'issue' : 'pull-request',
    subject: trimmedTag(tags, 'subject') ?? firstLine?.trim() ?? NO_SUBJECT,
    content,
    labels: distinct(allTagValues(tags, 't').flatMap((label) => label.trim().toLowerCase() || [])),
    repositoryAddresses: tags.flatMap(([name, coordinate, hint = '']) => {
      const address = name === 'a' ? parseRepositoryAddress(coordinate) : undefined;
      return address ? { ...address, relayHint: normalizeRelayHints([hint])[0] } : [];
    }),
    author,
    createdAt,
  };
}

export function parseGitStatusEvent(event: Rumor): GitStatusEvent | undefined {
  const kind = GIT_STATUS_KINDS.find((known) => known === event.kind);
  if (!kind) return undefined;
  const author = parsePubkey(event.pubkey);
  const roots = event.tags.filter(([name, , , marker]) => name === 'e' && (marker === 'root' || marker === undefined));
  const ticketId = roots.length === 1 ? parseEventId(roots[0]?.[1]) : undefined;
  return author && ticketId && { event, kind, ticketId, author, createdAt: event.created_at };
}

export function parseGitComment(event: Rumor): GitComment | undefined {
  if (event.kind !== GIT_COMMENT_KIND) return undefined;
  const [id, author] = [parseEventId(event.id), parsePubkey(event.pubkey)];
  const roots = event.tags.filter(([name]) => name === 'E');
  const ticketId = roots.length === 1 ? parseEventId(roots[0]?.[1]) : undefined;
  if (!id || !author || !ticketId) return undefined;
  if (!isGitTicketKind(Number(tagValue(event.tags, 'K')))) return undefined;
  return { event, id, ticketId, content: event.content, author, createdAt: event.created_at };
}

/** The first of the item's repositories that is attached. */
export const findAttachedRepository = <Address extends RepositoryAddress>(
  { repositoryAddresses }: { readonly repositoryAddresses: readonly Address[] },
  attached: { has: (coordinate: string) => boolean },
): Address | undefined => repositoryAddresses.find(({ coordinate }) => attached.has(coordinate));

/** Undefined when the tag is missing or blank. */
export const trimmedTag = (tags: Tags, name: string): string | undefined => tagValue(tags, name)?.trim() || undefined;

/** All values of all tags with this name. In these events a tag can have several values. */
export const allTagValues = (tags: Tags, name: string): string[] =>
  tags.flatMap(([tag, ...values]) => (tag === name ? values.filter(Boolean) : []));

export const distinct = <Value>(values: Iterable<Value>): Value[] => [...new Set(values)];
