// Pictures and files seen once load without the network. They are kept by the hash of their bytes, whatever address
// they came from, and only after the bytes have proved to have that hash. Nothing here fails: what can't be cached is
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
/** An element may still be loading the address that was just dropped. */
export const REVOKE_DELAY_MS = 30_000;

/** Removed on purpose: they don't come back while the page is open. */
const refused = new Set<string>();
const prefetching = new Set<string>();
/** By address. */
const checking = new Map<string, Promise<string>>();
const objectUrls = new BoundedMap<string, string>(200, (_, url) => revokeLater(url));

/** Tidies up what former builds and closed tabs have left, and joins the exit of an account. */
export function startMediaCache(): Release {
  if (isUsable()) dropOrphans().catch(() => {}); // Left behind, they go at the next start.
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
    // No room, or no permission to store.
  }
}

/** Fetches a file into the cache in the background. */
export function prefetchMediaToCache(url: string): void {
  const hash = mediaHashOfUrl(url);
  if (!hash || !isUsable() || isMediaCached(hash) || refused.has(hash) || prefetching.has(hash)) return;
  prefetching.add(hash);
  fetchToCache(url, hash)
    .catch(() => {}) // The next look at the picture tries again.
    .finally(() => prefetching.delete(hash));
}

/** The object URL that was already made for a file. */
export const peekMediaObjectUrl = (hash: string): string | undefined => objectUrls.get(hash);

export async function cachedMediaObjectUrl(hash: string): Promise<string | undefined> {
  const blob = objectUrls.has(hash) ? undefined : await readMediaCache(hash);
  return !blob || refused.has(hash) ? objectUrls.get(hash) : keepObjectUrl(hash, blob);
}

/** The file at an address, once its bytes have proved to have this hash. Fails when they have another one. */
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

/** Removes a file and refuses it as long as the page is open. */
export async function evictCachedMedia(hash: string): Promise<void> {
  refused.add(hash);
  dropObjectUrl(hash);
  if (!isUsable()) return;
  removeMediaCacheEntry(hash);
  try {
    await (await openCache()).delete(addressOf(hash));
  } catch {
    // Without its entry nobody finds it, and the next start removes it.
  }
}

export async function clearMediaCache(): Promise<void> {
  clearMediaCacheEntries();
  try {
    if (isUsable()) await caches.delete(MEDIA_CACHE_NAME);
  } catch {
    // As above.
  }
}

/** For the exit of an account; the files on the device stay. */
export function resetMediaCacheMemory(): void {
  refused.clear();
  for (const url of objectUrls.values()) URL.revokeObjectURL(url);
  objectUrls.clear();
  forgetMediaHashes();
  forgetMediaCacheEntries();
}

const isUsable = (): boolean => typeof caches !== 'undefined' && globalThis.crypto?.subtle !== undefined;

const openCache = (): Promise<Cache> => caches.open(MEDIA_CACHE_NAME);

/** A key of the cache, never fetched. */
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

/** Responses that the list doesn't name would never be evicted. */
async function dropOrphans(): Promise<void> {
  if (await caches.delete(FORMER_MEDIA_CACHE_NAME)) clearMediaCacheEntries();
  const cache = await openCache();
  const requests = await cache.keys();
  const named = mediaCacheEntries();
  const orphans = requests.filter(({ url }) => !named.has(new URL(url).pathname.slice(1)));
  await Promise.all(orphans.map((request) => cache.delete(request)));
}
