// A new release removes the files of the previous one. A page that still runs the old build then can't load further
// parts, or mixes parts of both builds. Reloading the page fixes this.
import { sleep } from '#src/core/clock.ts';
import { RELOAD_MARK_CACHE } from '#src/core/names/databases.ts';
import { CHUNK_RELOADED_BUILD_KEY, CHUNK_RELOADED_KEY } from '#src/core/names/storage-keys.ts';
import { isOnline, nextOnline } from '../../routes/online.ts';

const HOOKS =
  'use(?:State|Reducer|Ref|Memo|Callback|Context|Effect|LayoutEffect|InsertionEffect|EffectEvent|SyncExternalStore|Id|Transition|DeferredValue|MemoCache)';

const STALE_BUILD_ERRORS: readonly RegExp[] = [
  // A file of the build is missing: Chromium, Firefox, Safari.
  /failed to fetch dynamically imported module/i,
  /error loading dynamically imported module/i,
  /importing a module script failed/i,
  // The server responded with its not-found page.
  /text\/html.*mime type|mime type.*text\/html/i,
  /unable to preload css|loading (?:css )?chunk \S+ failed/i,
  /ChunkLoadError/i,
  // Components of one build run with React of another: new and old Chromium, Firefox, Safari.
  new RegExp(`of null \\(reading '${HOOKS}'\\)`, 'i'),
  new RegExp(`property '${HOOKS}' of null`, 'i'),
  new RegExp(`can't access property "${HOOKS}"`, 'i'),
  new RegExp(`null is not an object \\(evaluating '[^']*\\b${HOOKS}'\\)`, 'i'),
  /invalid hook call/i,
  /dispatcher is null/i,
];

export function errorText(error: unknown): string {
  if (error instanceof Error) return `${error.name}: ${error.message}`;
  return typeof error === 'string' ? error : (JSON.stringify(error) ?? '');
}

export const isStaleChunkError = (error: unknown): boolean =>
  STALE_BUILD_ERRORS.some((pattern) => pattern.test(errorText(error)));

let isReloading = false;

/** Returns true if the page is reloading. */
export function reloadOnceForStaleChunk(): boolean {
  // Without a network, every part fails to load, and a reload would, too.
  if (!isOnline() || !claimReload()) return false;
  isReloading = true;
  reloadFromServer();
  return true;
}

/** Safari doesn't tell the service worker that a request is a reload, so the page leaves a marker. */
export function reloadFromServer(): void {
  const reload = () => location.reload();
  if (typeof caches === 'undefined') reload();
  else void caches.open(RELOAD_MARK_CACHE).then(reload, reload);
}

export function clearChunkReloadFlag(): void {
  try {
    sessionStorage.removeItem(CHUNK_RELOADED_KEY);
  } catch {
    // If storage is blocked, there is no flag to remove.
  }
}

/**
 * A device can be offline without reporting it. After an error, this requests the file that the error names, because a
 * failing network doesn't affect all requests at once.
 */
export const isServerThere = (error?: unknown): Promise<boolean> =>
  fetch(/https?:\S+/.exec(errorText(error))?.[0] ?? '/', { method: 'HEAD', cache: 'no-store' }).then(
    () => true,
    () => false,
  );

/** The interval between attempts while the server can't be reached. */
const NEXT_TRY_MS = 5_000;
export const serverMayBeBack = (): Promise<unknown> => Promise.race([nextOnline(), sleep(NEXT_TRY_MS)]);

/** Wraps the loader of a part, so that a stale build reloads the page. */
export function withStaleChunkReload<Part>(load: () => Promise<Part>): () => Promise<Part> {
  return async () => {
    try {
      // Also during a reload, which the user can refuse in order to keep a half-written form.
      return await load();
    } catch (error) {
      const mayReload = !isReloading && isStaleChunkError(error) && (await isServerThere(error));
      if (!isReloading && !(mayReload && reloadOnceForStaleChunk())) throw error;
      return new Promise<Part>(() => {}); // Never resolves, because the page is about to reload.
    }
  };
}

/** Prevents reload loops. Without working storage, the page doesn't reload. */
function claimReload(): boolean {
  try {
    if (sessionStorage.getItem(CHUNK_RELOADED_KEY) !== null) return false;
    // The reload has loaded the same build, so its file is permanently missing.
    if (sessionStorage.getItem(CHUNK_RELOADED_BUILD_KEY) === __BUILD_ID__) return false;
    sessionStorage.setItem(CHUNK_RELOADED_BUILD_KEY, __BUILD_ID__);
    sessionStorage.setItem(CHUNK_RELOADED_KEY, '1');
    return sessionStorage.getItem(CHUNK_RELOADED_KEY) === '1';
  } catch {
    return false;
  }
}
