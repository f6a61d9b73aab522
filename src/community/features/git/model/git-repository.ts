import { compareTexts } from '#src/core/compare-texts.ts';
import type { Rumor } from '#src/core/contracts/events.ts';
import { parsePubkey, type Pubkey, type RelayUrl } from '#src/core/contracts/ids.ts';
import { GIT_REPOSITORY_KIND } from '#src/core/nostr/git-kinds.ts';
import { allTagValues, distinct, trimmedTag } from '#src/core/nostr/git-tickets.ts';
import {
  normalizeRelayHints,
  parseRepositoryAddress,
  type RepositoryAddress,
} from '#src/core/nostr/repository-address.ts';
import { parseUrl } from '#src/core/urls/parse-url.ts';

/** A repository announcement (NIP-34). */
export interface GitRepository {
  readonly event: Rumor;
  readonly address: RepositoryAddress;
  readonly owner: Pubkey;
  readonly identifier: string;
  readonly name: string;
  readonly description: string | undefined;
  /** The relays to which its activity is published. */
  readonly relays: readonly RelayUrl[];
  /** Without the owner. */
  readonly maintainers: readonly Pubkey[];
  readonly cloneUrls: readonly string[];
  readonly webUrls: readonly string[];
  /** Unix seconds. */
  readonly createdAt: number;
}

export function parseGitRepository(event: Rumor): GitRepository | undefined {
  const { created_at: createdAt, kind, pubkey, tags } = event;
  if (kind !== GIT_REPOSITORY_KIND) return undefined;
  const address = parseRepositoryAddress(`${kind}:${pubkey}:${trimmedTag(tags, 'd') ?? ''}`);
  if (!address) return undefined;
  const { identifier, owner } = address;
  const people = allTagValues(tags, 'maintainers').flatMap((person) => parsePubkey(person) ?? []);
  return {
    event,
    address,
    owner,
    identifier,
    name: trimmedTag(tags, 'name') ?? identifier,
    description: trimmedTag(tags, 'description'),
    relays: normalizeRelayHints(allTagValues(tags, 'relays')),
    maintainers: distinct(people).filter((person) => person !== owner),
    cloneUrls: secureUrls(allTagValues(tags, 'clone')),
    webUrls: secureUrls(allTagValues(tags, 'web')),
    createdAt,
  };
}

const secureUrls = (texts: readonly string[]): string[] =>
  distinct(
    texts.flatMap((text) => {
      const url = parseUrl(text);
      return url?.protocol === 'https:' ? url.href : [];
    }),
  );

/** The newest announcement of each repository, by coordinate. */
export function newestRepositories(events: readonly Rumor[]): ReadonlyMap<string, GitRepository> {
  const newest = new Map<string, GitRepository>();
  for (const event of events) {
    const repository = parseGitRepository(event);
    if (!repository) continue;
    const { coordinate } = repository.address;
    if (repository.createdAt > (newest.get(coordinate)?.createdAt ?? -1)) newest.set(coordinate, repository);
  }
  return newest;
}

export const byNewest = (a: GitRepository, b: GitRepository): number =>
  b.createdAt - a.createdAt || compareTexts(a.address.coordinate, b.address.coordinate);
