// Media servers store files under the SHA-256 of their bytes. Uploads go to the account's own servers; downloads also
// try the built-in ones.
import { nowMs as relayMs } from '../clock.ts';
import { getBuildConfig } from '../config/build-config.ts';
import { MEDIA_SERVERS } from '../config/deployment.ts';
import type { NostrEvent } from '../contracts/events.ts';
import { parseUrl } from '../urls/parse-url.ts';

interface ServerList {
  readonly servers: readonly string[];
}

const DAY_SECS = 86_400;

const CONFIGURED_SERVERS = normalizeServers((getBuildConfig('BLOSSOM_SERVERS') ?? '').split(','));

export const DEFAULT_BLOSSOM_SERVERS: readonly string[] =
  CONFIGURED_SERVERS.length > 0 ? CONFIGURED_SERVERS : normalizeServers(MEDIA_SERVERS);

/** The stored form: with a scheme and a trailing "/", without a query. Null when the text isn't a web URL. */
export function normalizeBlossomServerUrl(text: string): string | null {
  const trimmed = text.trim();
  const url = trimmed && parseUrl(/^[a-z][a-z\d+.-]*:\/\//i.test(trimmed) ? trimmed : `https://${trimmed}`);
  if (!url || (url.protocol !== 'https:' && url.protocol !== 'http:')) return null;
  url.search = '';
  url.hash = '';
  if (!url.pathname.endsWith('/')) url.pathname += '/';
  return url.href;
}

/** The servers in a published server list. */
export const blossomServerTags = (event: Pick<NostrEvent, 'tags'>): string[] =>
  event.tags.flatMap(([name, value]) => (name === 'server' && value && parseUrl(value) ? [value] : []));

/** The servers for uploads: only the account's own, if it has any. The preferred one comes first. */
export function resolveBlossomServers({ servers }: ServerList): { servers: string[]; preferred?: string } {
  const own = dedupeServerUrls(normalizeServers(servers));
  if (own.length > 0) return { servers: own, preferred: own[0] };
  return { servers: [...DEFAULT_BLOSSOM_SERVERS], preferred: CONFIGURED_SERVERS[0] };
}

/** The servers that may have a file. */
export const withDefaultBlossomServers = ({ servers }: ServerList): string[] =>
  dedupeServerUrls([...servers, ...DEFAULT_BLOSSOM_SERVERS]);

/** Removes duplicates that differ only in case or in trailing slashes. The first spelling stays. */
function dedupeServerUrls(servers: readonly string[]): string[] {
  const byKey = new Map<string, string>();
  for (const server of servers) {
    const key = serverUrlKey(server);
    if (!byKey.has(key)) byKey.set(key, server);
  }
  return [...byKey.values()];
}

/**
 * Until when servers should keep the file of a disappearing message, in Unix seconds: a day longer than the message.
 */
export const blossomExpiration = (ttlSecs: number, nowMs = relayMs()): number | undefined =>
  ttlSecs > 0 ? Math.floor(nowMs / 1000) + ttlSecs + DAY_SECS : undefined;

const serverUrlKey = (url: string): string => url.toLowerCase().replace(/\/+$/, '');

function normalizeServers(servers: readonly string[]): string[] {
  return servers.flatMap((server) => normalizeBlossomServerUrl(server) ?? []);
}
