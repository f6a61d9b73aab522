import { afterEach, expect, test, vi } from 'vitest';
import { mediaSourcesFor, policyMediaUrl } from './media-policy.ts';
import { fnv1a32 } from '../fnv1a.ts';
import { normalizeMediaProxyTemplate, parseMediaProxyList } from './media-proxies.ts';
import { blossomExpiration, normalizeBlossomServerUrl } from './media-servers.ts';
import { blobMirrorUrls, mediaUrlCandidates } from './media-urls.ts';
import { fillUrlTemplate } from './url-template.ts';

const HASH = 'ab'.repeat(32);
const PICTURE = 'https://a.example/x%20y.png?w=1&h=2';

test.each([
  ['media.example', 'https://media.example/'],
  [' https://media.example/sub?x=1#y ', 'https://media.example/sub/'],
  ['ftp://media.example', null],
  ['', null],
])('normalizeBlossomServerUrl turns %j into %s', (text, url) => expect(normalizeBlossomServerUrl(text)).toBe(url));

afterEach(() => vi.unstubAllGlobals());
test.each([
  [
    'only the user’s servers',
    'https://built.example',
    ['https://a.example/media/', 'a.example/MEDIA', 'no server'],
    ['https://a.example/media/'],
    'https://a.example/media/',
  ],
  ['the built-in servers', 'built.example,,x://', [], ['https://built.example/'], 'https://built.example/'],
  ['public servers without a preferred one', undefined, [], expect.any(Array), undefined],
])('uploads go to %s', async (_, BLOSSOM_SERVERS, own, servers, preferred) => {
  vi.stubGlobal('ENV', { BLOSSOM_SERVERS });
  vi.resetModules();
  const { resolveBlossomServers, withDefaultBlossomServers } = await import('./media-servers.ts');
  const resolved = resolveBlossomServers({ servers: own });
  expect(resolved).toEqual({ servers, preferred });
  expect(resolved.servers.length).toBeGreaterThan(0);
  expect(withDefaultBlossomServers({ servers: own })).toEqual(expect.arrayContaining(resolved.servers.slice(1)));
});

test('blossomExpiration keeps a file for a day longer than its message', () => {
  expect(blossomExpiration(3600, 1_700_000_000_000)).toBe(1_700_090_000);
  expect(blossomExpiration(0)).toBeUndefined();
});

test.each([
  ['https://p.example/?url=', 'https://p.example/?url={href}'],
  ['https://p.example/?', 'https://p.example/?{+href}'],
  ['https://p.example/{+href}', 'https://p.example/{+href}'],
  ['p.example/?url=', ''],
])('normalizeMediaProxyTemplate turns %s into %s', (text, template) =>
  expect(normalizeMediaProxyTemplate(text)).toBe(template),
);

test('parseMediaProxyList skips comments and duplicates, and returns at most 32 proxies', () => {
  const many = Array.from({ length: 40 }, (_, index) => `https://p${index}.example/`);
  expect(parseMediaProxyList(`# mine\n\n${many[0]},${many[0]}\r\n${many.join('\n')}`)).toHaveLength(32);
});

test('fillUrlTemplate encodes a value, or inserts it unchanged for a placeholder with +', () => {
  expect(fillUrlTemplate('{href}|{+href}|{other}', { href: PICTURE })).toBe(
    `https%3A%2F%2Fa.example%2Fx%2520y.png%3Fw%3D1%26h%3D2|${PICTURE}|`,
  );
});

test.each([
  ['through the proxy', PICTURE, `https://p.example/?u=${encodeURIComponent(PICTURE)}`],
  ['through the proxy without its fragment', `${PICTURE}#key`, `https://p.example/?u=${encodeURIComponent(PICTURE)}`],
  ['directly if it is already on the proxy', 'https://p.example/done.png', 'https://p.example/done.png'],
  ['directly if it is a data URL', 'data:image/png,x', 'data:image/png,x'],
  ['directly if it is on this site', '/logo.png', '/logo.png'],
  ['not at all if it is in a private network', 'http://192.168.1.5/x.png', undefined],
  ['not at all if it is in a private network, also without a scheme', String.raw`\\192.168.1.5\x.png`, undefined],
])('an image loads %s', (_, url, loaded) => {
  expect(policyMediaUrl(url, { proxy: 'https://p.example/?u={href}' })).toBe(loaded);
});

test('mediaSourcesFor picks a first proxy for each URL, and then tries the others', () => {
  const proxies = ['https://p.example/?{+href}', 'https://q.example/?{+href}', 'https://r.example/?{+href}'];
  const policy = { proxy: proxies[0] ?? '', proxies };
  const firstHosts = new Set<string>();
  for (let index = 0; index < 20; index++) {
    const { sources } = mediaSourcesFor([`https://a.example/${index}.png`], policy);
    expect(new Set(sources.map((source) => new URL(source).host)).size).toBe(3);
    firstHosts.add(new URL(sources[0] ?? '').host);
  }
  expect(firstHosts.size).toBe(3);
  expect(mediaSourcesFor(['https://q.example/x', 'http://localhost/x'], policy).sources).toEqual([
    'https://q.example/x',
  ]);
  expect([fnv1a32(''), fnv1a32('foobar')]).toEqual([0x811c9dc5, 0xbf9cf968]); // published vectors
});

test('mediaUrlCandidates returns the file’s URL, its fallbacks and its mirrors on other servers', () => {
  const blob = `https://a.example/${HASH}.png?x=1`;
  const servers = ['https://a.example/', 'https://b.example/sub/', 'https://B.example/'];
  const mirror = `https://b.example/${HASH}.png?x=1`;
  expect(mediaUrlCandidates(blob, ['https://c.example/y', 'http://10.0.0.1/y', blob], servers)).toEqual([
    blob,
    'https://c.example/y',
    mirror,
  ]);
  expect(blobMirrorUrls(`https://a.example/${HASH}f`, servers)).toEqual([]);
  expect(blobMirrorUrls('https://a.example/photo.png', servers)).toEqual([]);
});
