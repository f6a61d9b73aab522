// Parses announcements of Git repositories (NIP-34), and builds the URLs for viewing and cloning them.
import { getBuildConfig } from '#src/core/config/build-config.ts';
import { normalizeRelayUrl } from '#src/core/config/relay-url.ts';
import type { Rumor } from '#src/core/contracts/events.ts';
import { isHex64 } from '#src/core/contracts/ids.ts';
import { safeNeventEncode, safeNpubEncode } from '#src/core/nostr/nip19.ts';
import { tagValue, tagValues } from '#src/core/nostr/tags.ts';

export interface Repository {
  readonly owner: string;
  readonly identifier: string;
  readonly name: string;
  readonly description: string | undefined;
  /** The first relay listed for the repository's activity. */
  readonly relay: string | undefined;
  readonly topics: readonly string[];
}

export const REPOSITORY_KIND = 30_617;
/** Marks a personal copy, and isn't a real topic. */
const FORK_TOPIC = 'personal-fork';

/** Returns `undefined` if the announcement has no identifier. */
export function parseRepositoryAnnouncement({ kind, pubkey, tags }: Rumor): Repository | undefined {
  const identifier = tagValue(tags, 'd');
  if (kind !== REPOSITORY_KIND || !isHex64(pubkey) || !identifier) return undefined;
  const relays = tags.flatMap(([name, ...urls]) => (name === 'relays' ? urls : []));
  const topics = tagValues(tags, 't').map((topic) => topic.trim());
  return {
    owner: pubkey,
    identifier,
    name: tagValue(tags, 'name') || identifier,
    description: tagValue(tags, 'description') || undefined,
    relay: relays.map((url) => normalizeRelayUrl(url)).find(Boolean) ?? undefined,
    topics: [...new Set(topics)].filter((topic) => topic && topic !== FORK_TOPIC),
  };
}

type Place = Pick<Repository, 'owner' | 'identifier' | 'relay'>;

/** For Git clients that clone by Nostr relays. The relay is only included if its URL is nothing but a host. */
export function repositoryCloneUrl({ owner, identifier, relay = '' }: Place): string | undefined {
  const npub = safeNpubEncode(owner);
  const [, host] = /^wss:\/\/([A-Za-z\d.-]+(?::\d+)?)\/?$/.exec(normalizeRelayUrl(relay) ?? '') ?? [];
  return npub && `nostr://${npub}/${host ? `${host}/` : ''}${encodeURIComponent(identifier)}`;
}

/** The web page of the repository. `undefined` if this deployment sets no site for it. */
export function repositoryWebUrl({ owner, identifier, relay = '' }: Place): string | undefined {
  const viewer = getBuildConfig('REPOSITORY_VIEWER');
  const npub = viewer && safeNpubEncode(owner);
  const address = normalizeRelayUrl(relay)
    ?.replace(/^wss:\/\//, '')
    .replace(/^ws:\/\//, 'ws:');
  const segment = address ? `${encodeURIComponent(address)}/` : '';
  return npub ? `${viewer}/${npub}/${segment}${encodeURIComponent(identifier)}/` : undefined;
}

export interface RepositoryTicket {
  readonly id: string;
  readonly author: string;
  readonly kind: number;
  /** All types except issues are patches. */
  readonly type: string;
  readonly repositoryAddress?: Place | undefined;
}

/** The web page of an issue or a patch. */
export function repositoryTicketWebUrl({ repositoryAddress, type, ...event }: RepositoryTicket): string | undefined {
  const page = repositoryAddress && repositoryWebUrl(repositoryAddress);
  const id = safeNeventEncode(event);
  return page && id && `${page}${type === 'issue' ? 'issues' : 'prs'}/${id}`;
}
