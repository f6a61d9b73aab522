import { afterEach, beforeEach, expect, test, vi } from 'vitest';

const CACHE = 'ostrel-media-v1';
const INDEX = 'ostrel:media-cache-index';
const bytes = (text: string) => new TextEncoder().encode(text);
const hashes = new Map<string, string>();
async function hashOf(text: string): Promise<string> {
  const digest = new Uint8Array(await crypto.subtle.digest('SHA-256', bytes(text)));
  const hash = [...digest].map((byte) => byte.toString(16).padStart(2, '0')).join('');
  hashes.set(hash, text);
  return hash;
}

/** The parts of Cache Storage that are used here. */
function memoryCaches() {
  const stores = new Map<string, Map<string, Response>>();
  const open = async (name: string) => {
    const store = stores.get(name) ?? new Map<string, Response>();
    stores.set(name, store);
    return {
      match: async (url: string) => store.get(url)?.clone(),
      put: async (url: string, response: Response) => void store.set(url, response),
      delete: async (request: string | Request) => store.delete(typeof request === 'string' ? request : request.url),
      keys: async () => [...store.keys()].map((url) => new Request(url)),
    };
  };
  return { open, delete: async (name: string) => stores.delete(name) };
}

/** Another tab, or this one after a reload: its own memory and the same storage. */
async function openTab() {
  vi.resetModules();
  return import('./media-cache.ts');
}

const indexed = () => Object.keys(JSON.parse(localStorage.getItem(INDEX) ?? '{}')).map((hash) => hashes.get(hash));
const cached = async () => {
  const requests = await (await caches.open(CACHE)).keys();
  return requests.map(({ url }) => hashes.get(new URL(url).pathname.slice(1)));
};

beforeEach(() => {
  const local = new Map<string, string>();
  vi.stubGlobal('localStorage', {
    getItem: (key: string) => local.get(key) ?? null,
    setItem: (key: string, text: string) => local.set(key, text),
    removeItem: (key: string) => local.delete(key),
  });
  vi.stubGlobal('caches', memoryCaches());
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
});
afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

test('the cache keeps only bytes that match their hash, also after a reload', async () => {
  const tab = await openTab();
  const hash = await hashOf('picture');
  await tab.putMediaCache(hash, bytes('forged'), 'image/png');
  expect(tab.isMediaCached(hash)).toBe(false);
  await tab.putMediaCache(hash, bytes('picture'), 'image/png');
  vi.advanceTimersByTime(2000);
  expect(indexed()).toEqual(['picture']);

  const later = await openTab();
  const blob = await later.readMediaCache(hash);
  expect([blob?.type, await blob?.text(), later.mediaCacheStats()]).toEqual([
    'image/png',
    'picture',
    { entries: 1, bytes: 7 },
  ]);
  const url = await later.cachedMediaObjectUrl(hash);
  expect(url && later.peekMediaObjectUrl(hash)).toBe(url);
});

test('two tabs keep each other’s files in the index, and a start removes files missing from it', async () => {
  const [one, two] = [await openTab(), await openTab()];
  one.mediaCacheStats();
  two.mediaCacheStats(); // both have read the empty list
  await one.putMediaCache(await hashOf('one'), bytes('one'), null);
  await two.putMediaCache(await hashOf('two'), bytes('two'), null);
  vi.advanceTimersByTime(2000);
  expect(new Set(indexed())).toEqual(new Set(['one', 'two']));

  // This tab closes before its index is written.
  await (await openTab()).putMediaCache(await hashOf('orphan'), bytes('orphan'), null);
  expect(await cached()).toContain('orphan');
  (await openTab()).startMediaCache();
  await vi.waitFor(async () => expect(new Set(await cached())).toEqual(new Set(['one', 'two'])));
});

test('the least recently used files are evicted when the cache is full', async () => {
  const [old, used, added] = [await hashOf('old'), await hashOf('used'), await hashOf('added')];
  localStorage.setItem(
    INDEX,
    JSON.stringify({ [used]: { b: 128 * 2 ** 20, u: 2 }, [old]: { b: 128 * 2 ** 20, u: 1 }, bad: 1 }),
  );
  const tab = await openTab();
  await tab.putMediaCache(added, bytes('added'), null);
  expect([old, used, added].map(tab.isMediaCached)).toEqual([false, true, true]);
});

test('an evicted file is neither cached nor prefetched again', async () => {
  const tab = await openTab();
  const hash = await hashOf('removed');
  const fetched = vi.fn<typeof fetch>(async () => new Response('removed'));
  vi.stubGlobal('fetch', fetched);
  tab.prefetchMediaToCache(`https://a.example/${hash}`);
  tab.prefetchMediaToCache(`https://a.example/${hash}`);
  await vi.waitFor(() => expect(tab.isMediaCached(hash)).toBe(true));
  expect(fetched).toHaveBeenCalledOnce();

  await tab.evictCachedMedia(hash);
  tab.prefetchMediaToCache(`https://a.example/${hash}`);
  await tab.putMediaCache(hash, bytes('removed'), null);
  expect([tab.isMediaCached(hash), await cached(), fetched.mock.calls.length]).toEqual([false, [], 1]);
  tab.resetMediaCacheMemory();
  await tab.putMediaCache(hash, bytes('removed'), null);
  expect(tab.isMediaCached(hash)).toBe(true);
});
