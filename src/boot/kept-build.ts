// Stores the app's files on this device, so that it also opens without its web server. Each build has its own cache, to
// which its page is added last: a cache that contains a page is complete. Used by the service worker.
import { sleep } from '#src/core/clock.ts';
import { RELOAD_MARK_CACHE, SHELL_CACHE_PREFIX, shellCacheName } from '#src/core/names/databases.ts';
import { runningBuildLock } from '#src/core/names/locks.ts';

export interface Build {
  /** The time of the build, which is also in its page. */
  readonly id: string;
  /**
   * Scripts and styles. Their paths contain a hash of the content, so different builds never use the same path for
   * different files.
   */
  readonly parts: readonly string[];
  /** Files whose path is the same in every build: the settings, icons. */
  readonly files: readonly string[];
}

type Later = (work: Promise<unknown>) => void;

const PAGE = '/';
const PARTS = '/assets/';
const SETTINGS = '/env.js';
/** Also the picture of communities without their own. The first page shows it before the worker can store it. */
const LOGO = '/logo.svg';
/** Leaves enough bandwidth for the open page. */
const DOWNLOADS_AT_ONCE = 4;
/** The page can't start without its settings, and a reload can't without its page. */
const MAX_SERVER_WAIT_MS = 1_500;

/** Fetches the missing files of a build. Rejects while the build is incomplete; the next call continues. */
export async function keepBuild({ id, parts }: Build): Promise<void> {
  const name = shellCacheName(id);
  await dropUnusedBuilds(name);
  if (await find(name, PAGE)) return;
  const page = await fetchPage(id);
  const cache = await caches.open(name);
  const missing = [...parts];
  const fetchNext = async () => {
    for (let path = missing.pop(); path !== undefined; path = missing.pop()) await keepPart(name, path);
  };
  try {
    await keepSettings(cache);
    await keepLogo(name);
    await Promise.all(Array.from({ length: DOWNLOADS_AT_ONCE }, fetchNext));
    await cache.put(PAGE, page);
  } catch (error) {
    missing.length = 0;
    // When the device is full, the space is needed for other things.
    if (error instanceof DOMException && error.name === 'QuotaExceededError') await caches.delete(name);
    throw error;
  }
}

export const isAnyBuildKept = async (): Promise<boolean> => (await newestWholeBuild()) !== undefined;

/** Undefined for requests that don't concern the app's files, which the browser then handles itself. */
export function answerRequest(request: Request, build: Build, later: Later): Promise<Response> | undefined {
  const { origin, pathname } = new URL(request.url);
  // Media players request ranges of a file, which only the server can provide.
  if (request.method !== 'GET' || origin !== location.origin || request.headers.has('range')) return undefined;
  if (pathname.startsWith(PARTS)) return answerPart(pathname, build, later);
  if (build.files.includes(pathname)) return answerFile(request, build, later);
  return request.mode === 'navigate' ? answerPage(request, build, later) : undefined;
}

async function answerPage(request: Request, build: Build, later: Later): Promise<Response> {
  const page = await find(shellCacheName(build.id), PAGE);
  if (!page) {
    // The browser has cleared the cache, or the build could not be stored completely before.
    later(keepBuild(build).catch(() => {}));
    return fetch(request);
  }
  // It may be a file on the server, or a page whose path ends with a host name.
  const mayBeFile = new URL(request.url).pathname.includes('.');
  if (mayBeFile) {
    return fetch(request).then(
      (response) => (response.status === 404 ? page : response),
      () => page,
    );
  }
  // A user who reloads the page wants the newest version. Devices that can't store the next build, because they are
  // full or a file is blocked, have no other way to get it.
  const isMarked = await caches.delete(RELOAD_MARK_CACHE);
  const isReload = isMarked || request.cache === 'no-cache' || request.cache === 'reload';
  return isReload ? serversPage(request, page) : page;
}

function serversPage(request: Request, kept: Response): Promise<Response> {
  // Safari would answer the original request from the browser's own cache.
  const asked = fetch(request.url, { cache: 'no-cache', headers: request.headers }).then(
    (response) => (response.ok && !response.redirected ? response : kept),
    () => kept,
  );
  return Promise.race([asked, sleep(MAX_SERVER_WAIT_MS).then(() => kept)]);
}

/** Also answers pages of other builds, whose files may no longer be on the server. */
async function answerPart(path: string, { id }: Build, later: Later): Promise<Response> {
  const name = shellCacheName(id);
  const kept = (await find(name, path)) ?? (await findAnywhere(path));
  if (kept) return kept;
  const response = await fetchPart(path);
  // Fonts and images are stored when they are first used.
  if (isFile(response)) later(keep(name, path, response.clone()));
  return response;
}

/** The server's response is preferred. If it has none, the stored file is used. */
async function answerFile(request: Request, { id }: Build, later: Later): Promise<Response> {
  const name = shellCacheName(id);
  const { pathname } = new URL(request.url);
  const kept = await find(name, pathname);
  const asked = fetch(request).then((response) => {
    if (isFile(response)) later(keep(name, pathname, response.clone()));
    return response;
  });
  if (!kept) return asked;
  const orKept = asked.then(
    (response) => (isFile(response) || response.status === 404 ? response : kept),
    () => kept,
  );
  // A response that arrives too late is stored for the next time.
  later(orKept);
  return Promise.race([orKept, sleep(MAX_SERVER_WAIT_MS).then(() => kept)]);
}

async function fetchPage(buildId: string): Promise<Response> {
  const response = await fetch(PAGE, { cache: 'no-cache' });
  // During a release the server may have another build, and a login page of a public network may answer in its place.
  if (!response.ok || response.redirected || !(await response.clone().text()).includes(buildId)) {
    throw new Error(`The server has no page of the build ${buildId}`);
  }
  return response;
}

async function keepSettings(cache: Cache): Promise<void> {
  const response = await fetch(SETTINGS, { cache: 'no-cache' });
  if (response.status >= 500) throw new Error(`The server keeps its settings back: ${response.status}`);
  // Not every site has settings.
  if (isFile(response)) await cache.put(SETTINGS, response);
}

/** Never rejects: the app also works without it. */
async function keepLogo(name: string): Promise<void> {
  if (await find(name, LOGO)) return;
  const response = await fetch(LOGO).catch(() => undefined);
  if (response && isFile(response)) await keep(name, LOGO, response);
}

async function keepPart(name: string, path: string): Promise<void> {
  if (await find(name, path)) return;
  // Most files are the same in the previous build.
  const response = (await findAnywhere(path)) ?? (await fetchPart(path, 'low'));
  if (!isFile(response)) throw new Error(`The server has no ${path}: ${response.status}`);
  await (await caches.open(name)).put(path, response);
}

async function fetchPart(path: string, priority: RequestPriority = 'auto'): Promise<Response> {
  const response = await fetch(path, { priority });
  // The browser may have cached an error page for this path, even for a year.
  return isFile(response) ? response : fetch(path, { priority, cache: 'reload' });
}

/** Many servers answer with an HTML page when a file is missing. */
const isFile = (response: Response): boolean =>
  response.status === 200 && !response.redirected && !response.headers.get('Content-Type')?.includes('text/html');

async function keep(name: string, path: string, response: Response): Promise<void> {
  try {
    await (await caches.open(name)).put(path, response);
  } catch {
    // The device is full, so the file is fetched each time.
  }
}

const find = (cacheName: string, path: string): Promise<Response | undefined> =>
  caches.match(path, { cacheName, ignoreVary: true });

async function findAnywhere(path: string): Promise<Response | undefined> {
  for (const name of await shellCaches()) {
    const found = await find(name, path);
    if (found) return found;
  }
  return undefined;
}

const shellCaches = async (): Promise<string[]> =>
  (await caches.keys()).filter((name) => name.startsWith(SHELL_CACHE_PREFIX));

async function newestWholeBuild(): Promise<string | undefined> {
  for (const name of (await shellCaches()).toSorted().toReversed()) if (await find(name, PAGE)) return name;
  return undefined;
}

/** Open pages may still use older builds. A page that is being opened now uses the newest complete one. */
async function dropUnusedBuilds(ownName: string): Promise<void> {
  const { held = [] } = await navigator.locks.query();
  const running = new Set(held.map(({ name }) => name));
  const newest = await newestWholeBuild();
  for (const name of await shellCaches()) {
    const isRunning = running.has(runningBuildLock(name.slice(SHELL_CACHE_PREFIX.length)));
    if (!isRunning && name !== newest && name !== ownName) await caches.delete(name);
  }
}
