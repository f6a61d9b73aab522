// The public events that members write in repositories, in the format of other git clients (NIP-34).
import type { Rumor } from '#src/core/contracts/events.ts';
import { GIT_COMMENT_KIND, GIT_ISSUE_KIND, type GitStatusKind } from '#src/core/nostr/git-kinds.ts';
import { distinct, type GitWorkItem } from '#src/core/nostr/git-tickets.ts';
import { DELETION_KIND } from '#src/core/nostr/kinds.ts';
import type { RepositoryAddress } from '#src/core/nostr/repository-address.ts';
import type { RepositoryStaff } from '../model/ticket-status.ts';

export interface GitTemplate {
  readonly kind: number;
  readonly content: string;
  readonly tags: readonly (readonly string[])[];
}
type Tags = GitTemplate['tags'];

/** The repository, with the maintainers to notify. */
export interface WrittenRepository extends Pick<RepositoryStaff, 'maintainers'> {
  readonly address: RepositoryAddress;
}

export interface NewIssue {
  readonly subject: string;
  readonly content: string;
  readonly labels: readonly string[];
  /** The `imeta` tags of files in the text. */
  readonly media: Tags;
}

export const MAX_LABELS = 8;
export const MAX_LABEL_CHARS = 40;

export function buildGitCommentEvent(
  { author, id, kind }: GitWorkItem,
  content: string,
  relay: string,
  media: Tags = [],
): GitTemplate {
  const place = [id, relay, author];
  const tags = [
    ['E', ...place],
    ['K', String(kind)],
    ['P', author],
    ['e', ...place],
    ['k', String(kind)],
    ['p', author],
    ...media,
  ];
  return { kind: GIT_COMMENT_KIND, content, tags };
}

export function buildGitIssueEvent(
  { address, maintainers }: WrittenRepository,
  { content, labels, media, subject }: NewIssue,
  relay: string,
): GitTemplate {
  const tags = [
    ['a', address.coordinate, relay],
    ['subject', subject],
    ['alt', `git repository issue: ${subject}`],
    ...distinct([address.owner, ...maintainers]).map((person) => ['p', person]),
    ...normalizeIssueLabels(labels).map((label) => ['t', label]),
    ...media,
  ];
  return { kind: GIT_ISSUE_KIND, content, tags };
}

export function buildGitStatusEvent(
  { author, id, type }: GitWorkItem,
  { address, maintainers }: WrittenRepository,
  kind: GitStatusKind,
  relay: string,
): GitTemplate {
  const tags = [
    ['e', id, relay, 'root'],
    ['a', address.coordinate, relay],
    ['alt', `git ${type === 'issue' ? 'issue' : 'pull request'} status`],
    ...distinct([author, address.owner, ...maintainers]).map((person) => ['p', person]),
  ];
  return { kind, content: '', tags };
}

export const buildDeletionEvent = ({ id, kind }: Pick<Rumor, 'id' | 'kind'>): GitTemplate => ({
  kind: DELETION_KIND,
  content: '',
  tags: [
    ['e', id],
    ['k', String(kind)],
  ],
});

/** Labels in their normal form, without duplicates and limited in number. */
export const normalizeIssueLabels = (labels: readonly string[]): readonly string[] =>
  distinct(
    labels.flatMap((label) => label.trim().toLowerCase().replace(/\s+/g, ' ').slice(0, MAX_LABEL_CHARS).trim() || []),
  ).slice(0, MAX_LABELS);
