// Media servers keep files under the SHA-256 of their bytes. The account's own list takes uploads; when looking for a
// file the built-in servers are asked as well.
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

/** As it is stored: with a scheme, ending in "/", without query. Null when the text names no web server. */
export function normalizeBlossomServerUrl(text: string): string | null {
  const trimmed = text.trim();
  const url = trimmed && parseUrl(/^[a-z][a-z\d+.-]*:\/\//i.test(trimmed) ? trimmed : `https://${trimmed}`);
  if (!url || (url.protocol !== 'https:' && url.protocol !== 'http:')) return null;
  url.search = '';
  url.hash = '';
  if (!url.pathname.endsWith('/')) url.pathname += '/';
  return url.href;
}

/** The servers that a published list names. */
export const blossomServerTags = (event: Pick<NostrEvent, 'tags'>): string[] =>
  event.tags.flatMap(([name, value]) => (name === 'server' && value && parseUrl(value) ? [value] : []));

/** Where uploads go: to the account's servers alone when it has any. The preferred one comes first. */
export function resolveBlossomServers({ servers }: ServerList): { servers: string[]; preferred?: string } {
  const own = dedupeServerUrls(normalizeServers(servers));
  if (own.length > 0) return { servers: own, preferred: own[0] };
  return { servers: [...DEFAULT_BLOSSOM_SERVERS], preferred: CONFIGURED_SERVERS[0] };
}

/** Where a file may be found. */
export const withDefaultBlossomServers = ({ servers }: ServerList): string[] =>
  dedupeServerUrls([...servers, ...DEFAULT_BLOSSOM_SERVERS]);

/** Two spellings of one server differ in case or in slashes at the end; the first stays. */
function dedupeServerUrls(servers: readonly string[]): string[] {
  const byKey = new Map<string, string>();
  for (const server of servers) {
    const key = serverUrlKey(server);
    if (!byKey.has(key)) byKey.set(key, server);
  }
  return [...byKey.values()];
}

/** Until when servers should keep the file of a message that vanishes: a day longer than the message. */
export const blossomExpiration = (ttlSecs: number, nowMs = relayMs()): number | undefined =>
  ttlSecs > 0 ? Math.floor(nowMs / 1000) + ttlSecs + DAY_SECS : undefined;

const serverUrlKey = (url: string): string => url.toLowerCase().replace(/\/+$/, '');

function normalizeServers(servers: readonly string[]): string[] {
  return servers.flatMap((server) => normalizeBlossomServerUrl(server) ?? []);
}
