// The index of the media cache, in local storage. Several tabs write the same list, so each tab keeps its own changes
// and merges them into the stored list when it writes.
import { deviceMs } from '../clock.ts';
import { isHex64 } from '../contracts/ids.ts';
import { readLocalObject, writeLocal } from '../local-storage.ts';
import { MEDIA_CACHE_INDEX_KEY } from '../names/storage-keys.ts';

const MEDIA_CACHE_BUDGET = 256 * 2 ** 20;
const WRITE_DELAY_MS = 2_000;

/** As stored: bytes, and the last use in milliseconds. */
interface MediaCacheIndexEntry {
  readonly b: number;
  readonly u: number;
}

let entries: Map<string, MediaCacheIndexEntry> | undefined;
/** Changes since the last write; null marks a removal. */
const changes = new Map<string, MediaCacheIndexEntry | null>();
let writeTimer: ReturnType<typeof setTimeout> | undefined;

export const mediaCacheEntries = (): ReadonlyMap<string, MediaCacheIndexEntry> => (entries ??= readStored());

export const mediaCacheBytes = (): number => [...mediaCacheEntries().values()].reduce((sum, { b }) => sum + b, 0);

/** Adds a cached file, or updates its last use. */
export const touchMediaCacheEntry = (hash: string, bytes: number): void => change(hash, { b: bytes, u: deviceMs() });

export function removeMediaCacheEntry(hash: string): void {
  if (mediaCacheEntries().has(hash)) change(hash, null);
}

/** Removes the least recently used files from the index until the rest fits, and returns their hashes. */
export function trimMediaCacheEntries(keep?: string): string[] {
  let excess = mediaCacheBytes() - MEDIA_CACHE_BUDGET;
  if (excess <= 0) return [];
  const removed: string[] = [];
  for (const [hash, { b }] of [...mediaCacheEntries()].sort(([, one], [, other]) => one.u - other.u)) {
    if (excess <= 0) break;
    if (hash === keep) continue;
    change(hash, null);
    removed.push(hash);
    excess -= b;
  }
  return removed;
}

/** Also clears the stored index. */
export function clearMediaCacheEntries(): void {
  forgetMediaCacheEntries();
  writeLocal(MEDIA_CACHE_INDEX_KEY, null);
}

/** Drops the index from memory; it is read from storage again when needed. */
export function forgetMediaCacheEntries(): void {
  clearTimeout(writeTimer);
  writeTimer = undefined;
  entries = undefined;
  changes.clear();
}

function change(hash: string, entry: MediaCacheIndexEntry | null): void {
  entries ??= readStored();
  if (entry) entries.set(hash, entry);
  else entries.delete(hash);
  changes.set(hash, entry);
  writeTimer ??= setTimeout(write, WRITE_DELAY_MS);
}

function write(): void {
  writeTimer = undefined;
  entries = readStored();
  for (const [hash, entry] of changes) {
    if (entry) entries.set(hash, entry);
    else entries.delete(hash);
  }
  changes.clear();
  writeLocal(MEDIA_CACHE_INDEX_KEY, JSON.stringify(Object.fromEntries(entries)));
}

function readStored(): Map<string, MediaCacheIndexEntry> {
  const stored = new Map<string, MediaCacheIndexEntry>();
  for (const [hash, value] of Object.entries(readLocalObject(MEDIA_CACHE_INDEX_KEY) ?? {})) {
    const { b, u } = (value ?? {}) as Partial<Record<string, unknown>>;
    if (isHex64(hash) && typeof b === 'number' && typeof u === 'number') stored.set(hash, { b, u });
  }
  return stored;
}
