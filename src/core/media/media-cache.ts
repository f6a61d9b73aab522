// Caches images and files, so that they load without the network the next time. The key is the SHA-256 of the bytes,
// whatever URL they came from, and bytes are only stored if they match it. Cache errors are ignored: the file is then
// fetched again.
import { BoundedMap } from '../bounded-map.ts';
import type { Release } from '../contracts/release.ts';
import { registerExitReset } from '../exit-resets.ts';
import { FORMER_MEDIA_CACHE_NAME, MEDIA_CACHE_NAME } from '../names/databases.ts';
import {
  clearMediaCacheEntries,
  forgetMediaCacheEntries,
  mediaCacheBytes,
  mediaCacheEntries,
  removeMediaCacheEntry,
  touchMediaCacheEntry,
  trimMediaCacheEntries,
} from './media-cache-index.ts';
import { forgetMediaHashes, mediaHashOfUrl, sha256Hex } from './media-hash.ts';
import { readResponseCapped } from './read-response-capped.ts';
import { safeBlobType } from './safe-blob-type.ts';

const MAX_ENTRY_BYTES = 16 * 2 ** 20;
const MAX_CHECKED_BYTES = 128 * 2 ** 20;
const CHECK_TIMEOUT_MS = 60_000;
/** An element may still be loading the URL that was just dropped. */
export const REVOKE_DELAY_MS = 30_000;

/** Removed on purpose: not cached again while the page is open. */
const refused = new Set<string>();
const prefetching = new Set<string>();
/** By URL. */
const checking = new Map<string, Promise<string>>();
const objectUrls = new BoundedMap<string, string>(200, (_, url) => revokeLater(url));

/**
 * Removes what former builds and closed tabs have left behind, and clears the memory when the account logs out or is
 * switched.
 */
export function startMediaCache(): Release {
  if (isUsable()) dropOrphans().catch(() => {}); // The next start retries.
  return registerExitReset('media cache', resetMediaCacheMemory);
}

export const isMediaCached = (hash: string): boolean => isUsable() && mediaCacheEntries().has(hash);

export async function readMediaCache(hash: string): Promise<Blob | undefined> {
  if (!isMediaCached(hash)) return undefined;
  try {
    const response = await (await openCache()).match(addressOf(hash));
    if (!response) {
      removeMediaCacheEntry(hash);
      return undefined;
    }
    const blob = await response.blob();
    touchMediaCacheEntry(hash, blob.size);
    return blob;
  } catch {
    return undefined;
  }
}

export async function putMediaCache(
  hash: string,
  bytes: Uint8Array<ArrayBuffer>,
  contentType: string | null | undefined,
): Promise<void> {
  const fits = bytes.length > 0 && bytes.length <= MAX_ENTRY_BYTES;
  if (!fits || !isUsable() || isMediaCached(hash) || refused.has(hash)) return;
  try {
    if ((await sha256Hex(bytes)) !== hash) return;
    const cache = await openCache();
    if (refused.has(hash)) return;
    const headers = { 'content-type': contentType || 'application/octet-stream' };
    await cache.put(addressOf(hash), new Response(bytes, { headers }));
    touchMediaCacheEntry(hash, bytes.length);
    await Promise.all(trimMediaCacheEntries(hash).map((old) => cache.delete(addressOf(old))));
  } catch {
    // No space left, or storing isn't permitted.
  }
}

/** Fetches a file into the cache in the background. */
export function prefetchMediaToCache(url: string): void {
  const hash = mediaHashOfUrl(url);
  if (!hash || !isUsable() || isMediaCached(hash) || refused.has(hash) || prefetching.has(hash)) return;
  prefetching.add(hash);
  fetchToCache(url, hash)
    .catch(() => {}) // Retried when the image is next shown.
    .finally(() => prefetching.delete(hash));
}

/** The object URL of a file, if one was already made. */
export const peekMediaObjectUrl = (hash: string): string | undefined => objectUrls.get(hash);

export async function cachedMediaObjectUrl(hash: string): Promise<string | undefined> {
  const blob = objectUrls.has(hash) ? undefined : await readMediaCache(hash);
  return !blob || refused.has(hash) ? objectUrls.get(hash) : keepObjectUrl(hash, blob);
}

/** An object URL for the file at `url`. Rejects when its bytes don't match the hash. */
export async function checkedMediaObjectUrl(url: string, hash: string): Promise<string> {
  const known = await cachedMediaObjectUrl(hash);
  if (known) return known;
  let check = checking.get(url);
  if (!check) {
    check = fetchChecked(url, hash).finally(() => checking.delete(url));
    checking.set(url, check);
  }
  return check;
}

export function mediaCacheStats(): { readonly entries: number; readonly bytes: number } {
  return isUsable() ? { entries: mediaCacheEntries().size, bytes: mediaCacheBytes() } : { entries: 0, bytes: 0 };
}

/** Removes a file and doesn't cache it again while the page is open. */
export async function evictCachedMedia(hash: string): Promise<void> {
  refused.add(hash);
  dropObjectUrl(hash);
  if (!isUsable()) return;
  removeMediaCacheEntry(hash);
  try {
    await (await openCache()).delete(addressOf(hash));
  } catch {
    // Nothing finds it without its index entry, and the next start removes it.
  }
}

export async function clearMediaCache(): Promise<void> {
  clearMediaCacheEntries();
  try {
    if (isUsable()) await caches.delete(MEDIA_CACHE_NAME);
  } catch {
    // Nothing finds the files without the index, and the next start removes them.
  }
}

/** Runs when the account logs out or is switched. The files on the device stay. */
export function resetMediaCacheMemory(): void {
  refused.clear();
  for (const url of objectUrls.values()) URL.revokeObjectURL(url);
  objectUrls.clear();
  forgetMediaHashes();
  forgetMediaCacheEntries();
}

const isUsable = (): boolean => typeof caches !== 'undefined' && globalThis.crypto?.subtle !== undefined;

const openCache = (): Promise<Cache> => caches.open(MEDIA_CACHE_NAME);

/** A cache key, never fetched. */
const addressOf = (hash: string): string => `https://media.invalid/${hash}`;

async function fetchToCache(url: string, hash: string): Promise<void> {
  const response = await fetch(url, { mode: 'cors', credentials: 'omit' });
  if (!response.ok) return;
  const bytes = await readResponseCapped(response, MAX_ENTRY_BYTES);
  await putMediaCache(hash, bytes, response.headers.get('content-type'));
}

async function fetchChecked(url: string, hash: string): Promise<string> {
  const signal = AbortSignal.timeout(CHECK_TIMEOUT_MS);
  const response = await fetch(url, { credentials: 'omit', referrerPolicy: 'no-referrer', signal });
  if (!response.ok) throw new Error(`The media server answered ${response.status}`);
  const bytes = await readResponseCapped(response, MAX_CHECKED_BYTES);
  if ((await sha256Hex(bytes)) !== hash) throw new Error('The media server has sent another file');
  const type = response.headers.get('content-type') ?? '';
  void putMediaCache(hash, bytes, type);
  return keepObjectUrl(hash, new Blob([bytes], { type }));
}

function keepObjectUrl(hash: string, blob: Blob): string {
  const known = objectUrls.get(hash);
  if (known) return known;
  const url = URL.createObjectURL(blob.slice(0, blob.size, safeBlobType(blob.type)));
  objectUrls.set(hash, url);
  return url;
}

function dropObjectUrl(hash: string): void {
  const url = objectUrls.get(hash);
  objectUrls.delete(hash);
  if (url !== undefined) revokeLater(url);
}

function revokeLater(url: string): void {
  setTimeout(() => URL.revokeObjectURL(url), REVOKE_DELAY_MS);
}

/** Removes responses that aren't in the index, because they would never be evicted. */
async function dropOrphans(): Promise<void> {
  if (await caches.delete(FORMER_MEDIA_CACHE_NAME)) clearMediaCacheEntries();
  const cache = await openCache();
  const requests = await cache.keys();
  const named = mediaCacheEntries();
  const orphans = requests.filter(({ url }) => !named.has(new URL(url).pathname.slice(1)));
  await Promise.all(orphans.map((request) => cache.delete(request)));
}
