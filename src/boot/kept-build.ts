// The program's own files on this device, so that it opens without its web server. Each build has a cache of its own, and
// its page comes into it last: a cache that holds a page is whole. The service worker calls this.
import { sleep } from '#src/core/clock.ts';
import { RELOAD_MARK_CACHE, SHELL_CACHE_PREFIX, shellCacheName } from '#src/core/names/databases.ts';
import { runningBuildLock } from '#src/core/names/locks.ts';

export interface Build {
  /** When it was made, which its page names too. */
  readonly id: string;
  /** Scripts and styles. The address of each has the hash of its content, so builds can't disagree about one. */
  readonly parts: readonly string[];
  /** What keeps its address from build to build: the settings, icons. */
  readonly files: readonly string[];
}

type Later = (work: Promise<unknown>) => void;

const PAGE = '/';
const PARTS = '/assets/';
const SETTINGS = '/env.js';
/** Leaves the connection to whoever uses the page meanwhile. */
const DOWNLOADS_AT_ONCE = 4;
/** The page stands still until it has its settings, and a reload until it has its page. */
const MAX_SERVER_WAIT_MS = 1_500;

/** Fetches what is missing of a build. It fails as long as the build is not whole; the next call goes on from there. */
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
    await Promise.all(Array.from({ length: DOWNLOADS_AT_ONCE }, fetchNext));
    await cache.put(PAGE, page);
  } catch (error) {
    missing.length = 0;
    // A full device has better use for the space.
    if (error instanceof DOMException && error.name === 'QuotaExceededError') await caches.delete(name);
    throw error;
  }
}

export const isAnyBuildKept = async (): Promise<boolean> => (await newestWholeBuild()) !== undefined;

/** Nothing for requests that are none of the program's: they take their usual way. */
export function answerRequest(request: Request, build: Build, later: Later): Promise<Response> | undefined {
  const { origin, pathname } = new URL(request.url);
  // Players ask for a range of a file, and only the server can cut it out.
  if (request.method !== 'GET' || origin !== location.origin || request.headers.has('range')) return undefined;
  if (pathname.startsWith(PARTS)) return answerPart(pathname, build, later);
  if (build.files.includes(pathname)) return answerFile(request, build, later);
  return request.mode === 'navigate' ? answerPage(request, build, later) : undefined;
}

async function answerPage(request: Request, build: Build, later: Later): Promise<Response> {
  const page = await find(shellCacheName(build.id), PAGE);
  if (!page) {
    // The browser has cleared the cache, or the build did not come whole at first.
    later(keepBuild(build).catch(() => {}));
    return fetch(request);
  }
  // This may be a file that only the server knows, or a page whose address ends with a host.
  const mayBeFile = new URL(request.url).pathname.includes('.');
  if (mayBeFile) {
    return fetch(request).then(
      (response) => (response.status === 404 ? page : response),
      () => page,
    );
  }
  // Whoever loads the page again wants what is new. There is no other way to it for a device that can't keep the next
  // build: it is full, or something blocks a part.
  const isMarked = await caches.delete(RELOAD_MARK_CACHE);
  const isReload = isMarked || request.cache === 'no-cache' || request.cache === 'reload';
  return isReload ? serversPage(request, page) : page;
}

function serversPage(request: Request, kept: Response): Promise<Response> {
  // Safari's own request would be content with the browser's copy.
  const asked = fetch(request.url, { cache: 'no-cache', headers: request.headers }).then(
    (response) => (response.ok && !response.redirected ? response : kept),
    () => kept,
  );
  return Promise.race([asked, sleep(MAX_SERVER_WAIT_MS).then(() => kept)]);
}

/** Also for pages of other builds, whose files the server may no longer have. */
async function answerPart(path: string, { id }: Build, later: Later): Promise<Response> {
  const name = shellCacheName(id);
  const kept = (await find(name, path)) ?? (await findAnywhere(path));
  if (kept) return kept;
  const response = await fetchPart(path);
  // Fonts and pictures come when they are first seen.
  if (isFile(response)) later(keep(name, path, response.clone()));
  return response;
}

/** The server's word counts, and the kept file where it has none. */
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
  // What comes too late is for the next time.
  later(orKept);
  return Promise.race([orKept, sleep(MAX_SERVER_WAIT_MS).then(() => kept)]);
}

async function fetchPage(buildId: string): Promise<Response> {
  const response = await fetch(PAGE, { cache: 'no-cache' });
  // In the middle of a release the server has another one, and behind a hotel's login there is none.
  if (!response.ok || response.redirected || !(await response.clone().text()).includes(buildId)) {
    throw new Error(`The server has no page of the build ${buildId}`);
  }
  return response;
}

async function keepSettings(cache: Cache): Promise<void> {
  const response = await fetch(SETTINGS, { cache: 'no-cache' });
  if (response.status >= 500) throw new Error(`The server keeps its settings back: ${response.status}`);
  // A site may have none.
  if (isFile(response)) await cache.put(SETTINGS, response);
}

async function keepPart(name: string, path: string): Promise<void> {
  if (await find(name, path)) return;
  // Most parts are the same from build to build.
  const response = (await findAnywhere(path)) ?? (await fetchPart(path, 'low'));
  if (!isFile(response)) throw new Error(`The server has no ${path}: ${response.status}`);
  await (await caches.open(name)).put(path, response);
}

async function fetchPart(path: string, priority: RequestPriority = 'auto'): Promise<Response> {
  const response = await fetch(path, { priority });
  // The browser may have kept an error page under this address, and for a year.
  return isFile(response) ? response : fetch(path, { priority, cache: 'reload' });
}

/** Many servers answer with a page when they don't have a file. */
const isFile = (response: Response): boolean =>
  response.status === 200 && !response.redirected && !response.headers.get('Content-Type')?.includes('text/html');

async function keep(name: string, path: string, response: Response): Promise<void> {
  try {
    await (await caches.open(name)).put(path, response);
  } catch {
    // Without space it is fetched each time.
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

/** Pages may still run older builds; one that opens right now runs the newest that is whole. */
async function dropUnusedBuilds(ownName: string): Promise<void> {
  const { held = [] } = await navigator.locks.query();
  const running = new Set(held.map(({ name }) => name));
  const newest = await newestWholeBuild();
  for (const name of await shellCaches()) {
    const isRunning = running.has(runningBuildLock(name.slice(SHELL_CACHE_PREFIX.length)));
    if (!isRunning && name !== newest && name !== ownName) await caches.delete(name);
  }
}
