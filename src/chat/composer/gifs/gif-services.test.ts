import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { startGifServer, type GifServer } from '../../../../test/network/gif-server.ts';
import { GIFVERSE } from './gifverse.ts';
import { isKlipyConfigured, KLIPY, trackKlipyShare } from './klipy.ts';
import { planMasonry } from './plan-masonry.ts';

beforeEach(() => void vi.stubGlobal('navigator', { language: 'de-CH' }));
afterEach(() => vi.unstubAllGlobals());

const rendition = (name: string, size = {}) => ({ url: `https://klipy.example/${name}`, ...size });
const klipyAnswer = (...items: object[]) => ({ data: { data: items.map((item) => ({ file: {}, ...item })) } });

/** Parses a service's response. */
async function read(service: typeof KLIPY, answer: unknown) {
  vi.stubGlobal('ENV', { KLIPY_API_KEY: ' a key ' });
  vi.stubGlobal('fetch', async () => Response.json(answer));
  return service.find('');
}

test('a KLIPY item has the largest GIF as its URL and the smallest video as its first preview', async () => {
  const file = {
    xs: { gif: rendition('xs.gif'), mp4: rendition('xs.mp4') },
    md: { gif: rendition('md.gif', { width: 300, height: 200 }), mp4: rendition('xs.mp4') },
    hd: { gif: {}, mp4: rendition('hd.mp4') },
  };
  expect(await read(KLIPY, klipyAnswer({ slug: 'cat', title: 'Cat', file }))).toEqual([
    {
      id: 'cat',
      title: 'Cat',
      url: 'https://klipy.example/md.gif',
      width: 300,
      height: 200,
      previewSources: [
        { src: 'https://klipy.example/xs.mp4', type: 'video/mp4' },
        { src: 'https://klipy.example/hd.mp4', type: 'video/mp4' },
      ],
    },
  ]);
});

const gif = { xs: { gif: rendition('a.gif') } };
test.each<[string, typeof KLIPY, unknown, string[]]>([
  ['an item without a slug, by its numeric id', KLIPY, klipyAnswer({ id: 0, slug: '', file: gif }), ['0']],
  ['advertisements', KLIPY, klipyAnswer({ type: 'ad', slug: 'a', file: gif }), []],
  ['items without an id or a GIF', KLIPY, klipyAnswer({ file: gif }, { slug: 'a' }), []],
  ['a GIF with a data URL', KLIPY, klipyAnswer({ slug: 'a', file: { xs: { gif: { url: 'data:image/gif,' } } } }), []],
  ['a response without items', KLIPY, null, []],
  ['items marked as adult content', GIFVERSE, { results: [{ i: 'a', nsfw: 1 }, { i: 'b' }, 7] }, ['b']],
])('find reads or skips %s', async (_, service, answer, ids) => {
  expect((await read(service, answer)).map(({ id }) => id)).toEqual(ids);
});

test.each([
  [undefined, ['webm', 'mp4']],
  [['mp4', 'original'], ['mp4']],
])('a GIFverse item with the formats %j has previews in %j', async (f, expected) => {
  const [found] = await read(GIFVERSE, { results: [{ i: 'a/b', f }] });
  expect(found).toMatchObject({
    width: 220,
    height: 160,
    url: expect.stringMatching(/\/media\/a%2Fb\/original\.gif$/),
  });
  expect(found?.previewSources?.map(({ type }) => type)).toEqual(expected.map((format) => `video/${format}`));
});

let server: GifServer;
beforeEach(async () => {
  server = await startGifServer();
  return () => server.close();
});

test('find searches GIFverse and KLIPY, and trackKlipyShare reports a sent GIF to KLIPY only', async () => {
  const settings = { LOCAL_HOSTS: new URL(server.url).host, GIFVERSE_ORIGIN: server.url, KLIPY_ORIGIN: server.url };
  vi.stubGlobal('ENV', settings);
  expect(isKlipyConfigured()).toBe(false);
  await trackKlipyShare('moon');
  await GIFVERSE.find('good & bad');
  vi.stubGlobal('ENV', { ...settings, KLIPY_API_KEY: 'a/key' });
  await KLIPY.find('cat');
  await trackKlipyShare('cat-nap');
  expect(server.shared).toEqual(['cat-nap']);
  const customer = /customer_id=([^&]+)/.exec(server.requests[1] ?? '')?.[1];
  expect(customer).toBeTruthy();
  expect(server.requests.slice(0, 2)).toEqual([
    '/api/v1/search?limit=30&offset=0&sort=relevant&q=good+%26+bad',
    `/api/v1/a%2Fkey/gifs/search?page=1&per_page=30&customer_id=${customer}&locale=de-CH&q=cat`,
  ]);
  vi.stubGlobal('fetch', async () => new Response(null, { status: 503 }));
  await expect(KLIPY.find('')).rejects.toThrow('KLIPY trending failed: 503');
});

test('planMasonry fills the columns evenly, and limits how tall or flat a GIF is', () => {
  const gifOf = (id: string, width: number, height: number) => ({ id, title: '', url: '', width, height });
  const same = Array.from({ length: 10 }, (_, at) => gifOf(String(at), 200, 200));
  expect(planMasonry(same, 3).map((column) => column.length)).toEqual([4, 3, 3]);
  // At 100 × 500 pixels, this one would be five times as high as the flat ones.
  const mixed = [gifOf('tall', 100, 500), gifOf('flat', 500, 100), gifOf('b', 500, 100), gifOf('c', 500, 100)];
  expect(planMasonry(mixed, 2).map((column) => column.map(({ id }) => id).join())).toEqual(['tall,c', 'flat,b']);
});
