// Addresses of media, and where else the same file may lie.
import { parseUrl } from '../urls/parse-url.ts';
import { isPrivateHost } from '../urls/private-host.ts';
import { sanitizeUrl } from '../urls/sanitize-url.ts';

/** A media server stores a file under the SHA-256 of its bytes; an extension or more of a path may follow. */
const BLOB_PATH_PATTERN = /^\/[0-9a-f]{64}\b/i;
/** Its host exists nowhere: what lands on it was a path without a host. */
const NO_HOST = 'https://relative.invalid';

export const urlHostname = (url: string): string | undefined => parseUrl(url)?.hostname.toLowerCase() || undefined;

/** The bytes are in the page already. */
export const isInlineMediaUrl = (url: string): boolean => /^(?:blob|data):/i.test(url);

/** The normal form of a web address, also of one that leaves its scheme to the page. */
export function absoluteMediaUrl(text: string): string | undefined {
  const url = resolveAsPage(text);
  if (!url || url.origin === NO_HOST) return undefined;
  return url.protocol === 'https:' || url.protocol === 'http:' ? url.href : undefined;
}

/** As a page reads the address of an image: "//host/x" and "\\host\x" lead to a host, too. */
function resolveAsPage(text: string): URL | undefined {
  try {
    return new URL(text, NO_HOST);
  } catch {
    return undefined;
  }
}

/** The hash that the bytes must have when one of these media servers is asked directly; others may rewrite files. */
export function promisedHash(url: string, servers: readonly string[]): string | undefined {
  const blob = parseUrl(url);
  const isServed = blob && BLOB_PATH_PATTERN.test(blob.pathname);
  return isServed && servers.some((server) => parseUrl(server)?.origin === blob.origin)
    ? blob.pathname.slice(1, 65).toLowerCase()
    : undefined;
}

/** The same file on the other media servers; nothing when the address names no hash. */
export function blobMirrorUrls(url: string, servers: readonly string[]): string[] {
  const blob = parseUrl(url);
  if (!blob || !BLOB_PATH_PATTERN.test(blob.pathname)) return [];
  const origins = new Set(servers.flatMap((server) => parseUrl(server)?.origin ?? []));
  origins.delete(blob.origin);
  return [...origins].map((origin) => origin + blob.pathname + blob.search);
}

/** Every address at which a piece of media may be found, the most likely first. */
export function mediaUrlCandidates(
  url: string | undefined,
  fallbacks: readonly string[] | undefined,
  servers: readonly string[],
): string[] {
  const named = [url, ...(fallbacks ?? [])].flatMap((entry) => sanitizeUrl(entry) ?? []);
  const mirrors = url ? blobMirrorUrls(url, servers) : [];
  return [...new Set([...named.filter((entry) => !isPrivateHost(entry)), ...mirrors])];
}
