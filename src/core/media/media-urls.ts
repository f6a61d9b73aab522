// Media URLs, and where else the same file may be found.
import { parseUrl } from '../urls/parse-url.ts';
import { isPrivateHost } from '../urls/private-host.ts';
import { sanitizeUrl } from '../urls/sanitize-url.ts';

/** Media servers store a file under the SHA-256 of its bytes; an extension or a longer path may follow. */
const BLOB_PATH_PATTERN = /^\/[0-9a-f]{64}\b/i;
/** A placeholder base: a URL that resolves to this host had no host of its own. */
const NO_HOST = 'https://relative.invalid';

export const urlHostname = (url: string): string | undefined => parseUrl(url)?.hostname.toLowerCase() || undefined;

/** The data is already in the page. */
export const isInlineMediaUrl = (url: string): boolean => /^(?:blob|data):/i.test(url);

/** The normalised web URL, also of a URL without a scheme ("//host/x"). */
export function absoluteMediaUrl(text: string): string | undefined {
  const url = resolveAsPage(text);
  if (!url || url.origin === NO_HOST) return undefined;
  return url.protocol === 'https:' || url.protocol === 'http:' ? url.href : undefined;
}

/** Resolves a URL like the `src` of an image: "//host/x" and "\\host\x" name a host too. */
function resolveAsPage(text: string): URL | undefined {
  try {
    return new URL(text, NO_HOST);
  } catch {
    return undefined;
  }
}

/** The hash that the bytes must have if one of `servers` is queried directly; other servers may rewrite files. */
export function promisedHash(url: string, servers: readonly string[]): string | undefined {
  const blob = parseUrl(url);
  const isServed = blob && BLOB_PATH_PATTERN.test(blob.pathname);
  return isServed && servers.some((server) => parseUrl(server)?.origin === blob.origin)
    ? blob.pathname.slice(1, 65).toLowerCase()
    : undefined;
}

/** The same file on the other media servers; empty when the URL contains no hash. */
export function blobMirrorUrls(url: string, servers: readonly string[]): string[] {
  const blob = parseUrl(url);
  if (!blob || !BLOB_PATH_PATTERN.test(blob.pathname)) return [];
  const origins = new Set(servers.flatMap((server) => parseUrl(server)?.origin ?? []));
  origins.delete(blob.origin);
  return [...origins].map((origin) => origin + blob.pathname + blob.search);
}

/** All URLs at which a piece of media may be found, the most likely first. */
export function mediaUrlCandidates(
  url: string | undefined,
  fallbacks: readonly string[] | undefined,
  servers: readonly string[],
): string[] {
  const named = [url, ...(fallbacks ?? [])].flatMap((entry) => sanitizeUrl(entry) ?? []);
  const mirrors = url ? blobMirrorUrls(url, servers) : [];
  return [...new Set([...named.filter((entry) => !isPrivateHost(entry)), ...mirrors])];
}
