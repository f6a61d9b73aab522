import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { RELOAD_MARK_CACHE } from '#src/core/names/databases.ts';
import { answerRequest, isAnyBuildKept, keepBuild, type Build } from './kept-build.ts';

const BUILD: Build = {
  id: '2026-05-02T10:00:00.000Z',
  parts: ['/assets/start-1.js', '/assets/page-1.js', '/assets/page-1.css'],
  files: ['/env.js', '/logo.svg'],
};
const NEXT: Build = { ...BUILD, id: '2026-05-03T10:00:00.000Z', parts: ['/assets/start-2.js', '/assets/page-1.js'] };

type Answer = () => Response | Promise<Response>;
const text = (body: string, type: string, status = 200) =>
  new Response(body, { status, headers: { 'Content-Type': type } });
const page = (build: Build) => () => text(`<meta name="build" content="${build.id}">`, 'text/html');
const script = (body: string) => () => text(body, 'text/javascript');
const gone = () => Promise.reject(new TypeError('Failed to fetch'));

/** The web server's files by path. For all other paths it answers with 404. */
let site: Record<string, Answer>;
let asked: string[];

beforeEach(async () => {
  asked = [];
  site = { '/': page(BUILD), '/env.js': script('settings'), '/logo.svg': () => text('logo', 'image/svg+xml') };
  for (const part of [...BUILD.parts, ...NEXT.parts]) site[part] = script(part);
  vi.stubGlobal('fetch', async (request: Request | string) => {
    const { pathname } = new URL(typeof request === 'string' ? request : request.url, location.origin);
    asked.push(pathname);
    return (site[pathname] ?? (() => text('', 'text/plain', 404)))();
  });
  for (const name of await caches.keys()) await caches.delete(name);
});
afterEach(() => {
  vi.restoreAllMocks();
  vi.unstubAllGlobals();
});

/** The response of this build's service worker; undefined if it doesn't handle the request. */
async function answer(path: string, build = BUILD, init?: RequestInit): Promise<string | undefined> {
  const later: Promise<unknown>[] = [];
  const response = await answerRequest(new Request(path, init), build, (work) => later.push(work));
  const body = await response?.text();
  await Promise.all(later);
  return body;
}

test.each<[string, string, Answer]>([
  ['a page instead of a script', '/assets/page-1.js', page(BUILD)],
  ['a missing part', '/assets/page-1.js', () => text('', 'text/plain', 404)],
  ['a broken connection', '/assets/page-1.js', gone],
  ['the page of another build', '/', page(NEXT)],
  ['unavailable settings', '/env.js', () => text('', 'text/plain', 502)],
])('keepBuild rejects an incomplete build and caches none of it: %s', async (_, path, fault) => {
  const sound = site[path]!;
  site[path] = fault;
  await expect(keepBuild(BUILD)).rejects.toThrow();
  expect(await isAnyBuildKept()).toBe(false);

  site[path] = sound;
  await keepBuild(BUILD);
  site = {};
  expect(await answer('/assets/page-1.js')).toBe('/assets/page-1.js');
});

test('keepBuild fetches only new files, and keeps the previous build for pages still open', async () => {
  await keepBuild(BUILD);
  asked = [];
  site['/'] = page(NEXT);
  await keepBuild(NEXT);
  expect(asked.toSorted()).toEqual(['/', '/assets/start-2.js', '/env.js', '/logo.svg']);
  site = {};
  expect(await answer('/assets/start-1.js', NEXT)).toBe('/assets/start-1.js');

  await keepBuild(NEXT);
  expect(await caches.keys()).toEqual([`sarvik-shell-${NEXT.id}`]);
});

test('keepBuild clears the cache if the storage is full, and files come from the server', async () => {
  const put = vi.spyOn(Cache.prototype, 'put').mockRejectedValue(new DOMException('full', 'QuotaExceededError'));
  await expect(keepBuild(BUILD)).rejects.toThrow('full');
  expect(await caches.keys()).toEqual([]);
  expect(await answer('/assets/page-1.js')).toBe('/assets/page-1.js');
  put.mockRestore();
});

test('logo.svg comes from the cache if the server is unreachable', async () => {
  await keepBuild(BUILD);
  site = { '/logo.svg': gone };
  expect(await answer('/logo.svg')).toBe('logo');
});

test('env.js comes from the server, or from the cache if the server gives no valid answer', async () => {
  await keepBuild(BUILD);
  site['/env.js'] = script('new settings');
  expect(await answer('/env.js')).toBe('new settings');
  for (const fault of [gone, page(BUILD), () => text('', 'text/plain', 503)]) {
    site['/env.js'] = fault;
    expect(await answer('/env.js')).toBe('new settings');
  }
  delete site['/env.js'];
  expect(await answer('/env.js')).toBe('');
});

/** Scripts can't create navigation requests, so this simulates one. */
async function navigate(path: string): Promise<string | undefined> {
  const request = new Proxy(new Request(path), {
    get: (target, name) => (name === 'mode' ? 'navigate' : Reflect.get(target, name, target)),
  });
  return (await answerRequest(request, BUILD, () => {}))?.text();
}

test('a page that reloads to recover gets the server’s page once', async () => {
  await keepBuild(BUILD);
  site['/'] = page(NEXT);
  await caches.open(RELOAD_MARK_CACHE);
  expect(await navigate('/')).toContain(NEXT.id);
  expect(await navigate('/')).toContain(BUILD.id);
  await caches.open(RELOAD_MARK_CACHE);
  site['/'] = gone;
  expect(await navigate('/')).toContain(BUILD.id);
});

test('a path that looks like a file leads to the file, or to the page if the server has none', async () => {
  await keepBuild(BUILD);
  site['/licenses.txt'] = () => text('licences', 'text/plain');
  expect(await navigate('/licenses.txt')).toBe('licences');
  expect(await navigate('/s/relay.example')).toContain(BUILD.id);
});

test.each<[string, string, RequestInit?]>([
  ['a request to another site', 'https://media.example/assets/page-1.js'],
  ['a range request', '/logo.svg', { headers: { Range: 'bytes=0-1' } }],
  ['a form submission', '/', { method: 'POST' }],
  ['a path that is not part of the app', '/api/status'],
])('answerRequest does not handle %s', async (_, path, init) => {
  expect(await answer(path, BUILD, init)).toBeUndefined();
});
