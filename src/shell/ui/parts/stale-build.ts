// A new release takes the files of the old one away. A page that still runs the old one then can't load its next part,
// or mixes parts of both. Loading the page again heals that.
import { sleep } from '#src/core/clock.ts';
import { RELOAD_MARK_CACHE } from '#src/core/names/databases.ts';
import { CHUNK_RELOADED_BUILD_KEY, CHUNK_RELOADED_KEY } from '#src/core/names/storage-keys.ts';
import { isOnline, nextOnline } from '../../routes/online.ts';

const HOOKS =
  'use(?:State|Reducer|Ref|Memo|Callback|Context|Effect|LayoutEffect|InsertionEffect|EffectEvent|SyncExternalStore|Id|Transition|DeferredValue|MemoCache)';

const STALE_BUILD_ERRORS: readonly RegExp[] = [
  // A part of the build is gone: Chromium, Firefox, Safari.
  /failed to fetch dynamically imported module/i,
  /error loading dynamically imported module/i,
  /importing a module script failed/i,
  // The server answered with its not-found page.
  /text\/html.*mime type|mime type.*text\/html/i,
  /unable to preload css|loading (?:css )?chunk \S+ failed/i,
  /ChunkLoadError/i,
  // React of one build meets components of another: new and old Chromium, Firefox, Safari.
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

/** Whether the page is on its way out: what fails now needs no answer. */
export const isPageReloading = (): boolean => isReloading;

/** True when the page begins to load again. */
export function reloadOnceForStaleChunk(): boolean {
  // Without a network every part fails to load, and so would the page itself.
  if (!isOnline() || !claimReload()) return false;
  isReloading = true;
  reloadFromServer();
  return true;
}

/** Safari does not tell the service worker that a request is a reload, so the page leaves it a mark. */
export function reloadFromServer(): void {
  const reload = () => location.reload();
  if (typeof caches === 'undefined') reload();
  else void caches.open(RELOAD_MARK_CACHE).then(reload, reload);
}

export function clearChunkReloadFlag(): void {
  try {
    sessionStorage.removeItem(CHUNK_RELOADED_KEY);
  } catch {
    // A blocked storage holds no mark.
  }
}

/**
 * A device can be without a network and not know it. Asked after a failure, for the part that the error names: a network
 * that goes takes some requests with it before the others.
 */
export const isServerThere = (error?: unknown): Promise<boolean> =>
  fetch(/https?:\S+/.exec(errorText(error))?.[0] ?? '/', { method: 'HEAD', cache: 'no-store' }).then(
    () => true,
    () => false,
  );

/** While the server can't be reached. */
const NEXT_TRY_MS = 5_000;
export const serverMayBeBack = (): Promise<unknown> => Promise.race([nextOnline(), sleep(NEXT_TRY_MS)]);

/** For the loader of each part that is loaded when it is needed. */
export function withStaleChunkReload<Part>(load: () => Promise<Part>): () => Promise<Part> {
  return async () => {
    try {
      const part = await load();
      if (!isReloading) return part;
    } catch (error) {
      const mayReload = !isReloading && isStaleChunkError(error) && (await isServerThere(error));
      if (!isReloading && !(mayReload && reloadOnceForStaleChunk())) throw error;
    }
    return new Promise<Part>(() => {}); // The page goes away, so nobody waits for long.
  };
}

/** Bounds the reloads, for which the storage has to keep the marks. */
function claimReload(): boolean {
  try {
    if (sessionStorage.getItem(CHUNK_RELOADED_KEY) !== null) return false;
    // The reload has brought the same build again: its part is missing for good.
    if (sessionStorage.getItem(CHUNK_RELOADED_BUILD_KEY) === __BUILD_ID__) return false;
    sessionStorage.setItem(CHUNK_RELOADED_BUILD_KEY, __BUILD_ID__);
    sessionStorage.setItem(CHUNK_RELOADED_KEY, '1');
    return sessionStorage.getItem(CHUNK_RELOADED_KEY) === '1';
  } catch {
    return false;
  }
}
