import { afterEach, expect, test, vi } from 'vitest';
import { isMagnetLink } from './magnet-link.ts';
import { isPrivateHost } from './private-host.ts';
import { displayHost, sanitizeExternalUrl, sanitizeMediaUrl, sanitizeUrl } from './sanitize-url.ts';

afterEach(() => vi.unstubAllGlobals());

test.each([
  ['HTTPS://Example.ORG', 'https://example.org/'],
  [' http://example.org/a b ', 'http://example.org/a%20b'],
  ['https://bücher.example/', 'https://xn--bcher-kva.example/'],
  ['', undefined],
  [null, undefined],
  ['example.org', undefined],
  ['java\tscript:alert(1)', undefined],
  ['data:text/html,<script>', undefined],
  ['nostr:npub1x', undefined],
])('sanitizeUrl(%j) is %j', (text, url) => expect(sanitizeUrl(text)).toBe(url));

test.each([
  ['localhost'],
  ['nas'],
  ['LOCALHOST.:8080'],
  ['a.localhost'],
  ['printer.local'],
  ['nas.lan'],
  ['x.home.arpa'],
  ['x.internal'],
  ['127.0.0.1'],
  ['127.1'],
  ['2130706433'], // 127.0.0.1 as one number
  ['0x7f.0.0.1'],
  ['0177.0.0.1'],
  ['１２７.0.0.1'],
  ['user:secret@10.1.2.3'],
  ['172.16.0.1'],
  ['172.31.255.255'],
  ['192.168.1.1'],
  ['169.254.169.254'],
  ['100.64.0.1'],
  ['0.0.0.0'],
  ['[::1]'],
  ['[::]'],
  ['[::ffff:127.0.0.1]'],
  ['[::10.0.0.1]'],
  ['[64:ff9b::10.0.0.1]'],
  ['[fd12:3456::1]'],
  ['[fe80::1]'],
])('sanitizeMediaUrl rejects the private host of http://%s', (host) => {
  expect(sanitizeMediaUrl(`http://${host}/a.png`)).toBeUndefined();
});

test.each([
  ['172.15.0.1'],
  ['172.32.0.1'],
  ['100.128.0.1'],
  ['192.169.0.1'],
  ['home.arpa'],
  ['localhost.example'],
  ['10.example'],
  ['[2001:db8::1]'],
  ['[::ffff:8.8.8.8]'],
])('sanitizeMediaUrl accepts https://%s', (host) => {
  expect(sanitizeMediaUrl(`https://${host}/`)).toBe(
    `https://${host === '[::ffff:8.8.8.8]' ? '[::ffff:808:808]' : host}/`,
  );
});

test('sanitizeMediaUrl accepts data: and blob: URLs without leading spaces', () => {
  const sources = ['DATA:image/png;base64,AA', 'blob:https://app.example/1', ' data:image/png;base64,AA'];
  expect(sources.map(sanitizeMediaUrl)).toEqual([sources[0], sources[1], undefined]);
});

test('isPrivateHost exempts exactly the hosts and ports in LOCAL_HOSTS', async () => {
  expect(isPrivateHost('ws://localhost:5171')).toBe(true);
  vi.stubGlobal('ENV', { LOCAL_HOSTS: 'localhost:5171, 127.0.0.1:5172' });
  vi.resetModules();
  const local = await import('./private-host.ts');
  const addresses = ['ws://localhost:5171', 'http://127.0.0.1:5172/x', 'http://localhost:5172', 'http://localhost', ''];
  expect(addresses.map(local.isPrivateHost)).toEqual([false, false, true, true, false]);
});

test('sanitizeExternalUrl rejects links to the app itself', () => {
  vi.stubGlobal('location', { host: 'app.example' });
  const links = ['https://APP.example/x', 'https://app.example:444/x', 'https://other.example/x'];
  expect(links.map(sanitizeExternalUrl)).toEqual([undefined, links[1], links[2]]);
});

test.each([
  ['magnet:?dn=x&xt=urn:btih:c12fe1c0', true],
  ['MAGNET:?xt=URN%3ABTMH:1220caf1', true],
  ['magnet:?XT=urn:btih:c12fe1c0', false],
  ['magnet:?xt=urn:sha1:c12fe1c0', false],
  ['magnet:?xt=urn:btih:c12f"onclick', false],
  ['magnet:xt=urn:btih:c12fe1c0', false],
  [`magnet:?xt=urn:btih:c1&dn=${'x'.repeat(8192)}`, false],
])('isMagnetLink(%j) is %j', (text, expected) => expect(isMagnetLink(text)).toBe(expected));

test.each([
  ['https://WWW.Example.org:8080/a', 'example.org'],
  ['no address', 'no address'],
])('displayHost(%j) is %j', (text, host) => expect(displayHost(text)).toBe(host));
