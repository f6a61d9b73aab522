import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { encryptAttachmentFile } from './attachment-crypto.ts';
import { type AttachmentFetchOptions, fetchAttachment } from './attachment-download.ts';
import {
  cachedAttachmentUrl,
  clearAttachmentUrlCache,
  evictAttachmentUrlsFor,
  openEncryptedAttachment,
  rememberAttachmentBlob,
} from './attachment-urls.ts';
import { mediaHashOfUrl } from './media-hash.ts';
import { safeBlobType } from './safe-blob-type.ts';

const HASH = 'Ab'.repeat(32);

/** The answer for each URL. A promise delays it. */
let server: Map<string, () => Response | Promise<Response>>;
const requests: string[] = [];
beforeEach(() => {
  server = new Map();
  requests.length = 0;
  vi.stubGlobal('fetch', async (url: string, { signal }: RequestInit = {}) => {
    requests.push(url);
    const answer = server.get(url);
    const aborted = new Promise<never>((_, reject) => {
      signal?.addEventListener('abort', () => reject(signal.reason));
    });
    return Promise.race([answer ? answer() : new Response('', { status: 404 }), aborted]);
  });
});
afterEach(() => {
  clearAttachmentUrlCache();
  vi.unstubAllGlobals();
});

async function upload(url: string, text: string) {
  const { file, key, nonce, originalHash } = await encryptAttachmentFile(new File([text], 'a.txt'));
  server.set(url, () => new Response(file));
  return { key, nonce, ox: originalHash };
}
const textAt = async (url: string): Promise<string> => {
  const { resolveObjectURL } = await import('node:buffer');
  return (await resolveObjectURL(url)?.text()) ?? 'revoked';
};
const held = () => {
  let release: (answer: Response) => void = () => {};
  const response = new Promise<Response>((resolve) => (release = resolve));
  return { response: () => response, release };
};

test('an encrypted attachment is opened once for concurrent callers, from any of its sources', async () => {
  const encryption = await upload('https://b.example/x', 'hello');
  const open = () =>
    openEncryptedAttachment('https://a.example/x', encryption, 'text/plain', { alternates: ['https://b.example/x'] });
  const [one, two] = await Promise.all([open(), open()]);
  expect([await textAt(one), two, cachedAttachmentUrl('https://a.example/x', encryption)]).toEqual(['hello', one, one]);
  expect(requests).toEqual(['https://a.example/x', 'https://b.example/x']);
  evictAttachmentUrlsFor('https://a.example/x');
  expect([await textAt(one), cachedAttachmentUrl('https://a.example/x', encryption)]).toEqual(['revoked', undefined]);
});

test('a file with another hash than declared is rejected, and the next attempt starts over', async () => {
  const encryption = await upload('https://a.example/x', 'hello');
  const open = (ox: string) => openEncryptedAttachment('https://a.example/x', { ...encryption, ox }, 'image/png');
  await expect(open(HASH)).rejects.toThrow('does not match its `ox` hash');
  expect(await textAt(await open(encryption.ox.toUpperCase()))).toBe('hello');
});

test('if a server sends another file, the next server is tried', async () => {
  const encryption = await upload('https://b.example/x', 'hello');
  server.set('https://a.example/x', () => new Response('something else'));
  const url = await openEncryptedAttachment('https://a.example/x', encryption, '', {
    alternates: ['https://b.example/x'],
  });
  expect(await textAt(url)).toBe('hello');
});

test('if a server does not respond, the next server is tried', async () => {
  const encryption = await upload('https://b.example/x', 'hello');
  server.set('https://a.example/x', held().response);
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  const opening = openEncryptedAttachment('https://a.example/x', encryption, '', {
    alternates: ['https://b.example/x'],
  });
  await vi.waitFor(() => expect(requests).toHaveLength(1));
  await vi.advanceTimersByTimeAsync(30_000);
  vi.useRealTimers();
  expect(await textAt(await opening)).toBe('hello');
});

test('an aborted caller does not stop the download for others, but the last caller does', async () => {
  const encryption = await upload('https://a.example/x', 'hello');
  const file = server.get('https://a.example/x');
  const slow = held();
  server.set('https://a.example/x', slow.response);
  const open = (signal: AbortSignal) => openEncryptedAttachment('https://a.example/x', encryption, '', { signal });
  const [leaves, stays] = [new AbortController(), new AbortController()];
  const left = open(leaves.signal);
  const stayed = open(stays.signal);
  leaves.abort();
  await expect(left).rejects.toThrow('aborted');
  slow.release((await file?.()) ?? new Response());
  expect(await textAt(await stayed)).toBe('hello');

  clearAttachmentUrlCache();
  server.set('https://a.example/x', held().response);
  const alone = new AbortController();
  const given = open(alone.signal);
  alone.abort();
  await expect(given).rejects.toThrow('aborted');
  server.set('https://a.example/x', file ?? slow.response);
  expect(await textAt(await open(new AbortController().signal))).toBe('hello');
});

test('at most three attachments are downloaded at the same time', async () => {
  const downloads = ['1', '2', '3', '4'].map((name) => ({ url: `https://a.example/${name}`, slow: held() }));
  for (const { url, slow } of downloads) server.set(url, slow.response);
  const encryption = { key: 'aa', nonce: 'bb' };
  const opened = downloads.map(({ url }) => openEncryptedAttachment(url, encryption, '').catch(() => 'failed'));
  await vi.waitFor(() => expect(requests).toHaveLength(3));
  await new Promise((resolve) => setTimeout(resolve, 20));
  expect(requests).toHaveLength(3);
  for (const { slow } of downloads) slow.release(new Response('x'));
  expect(await Promise.all(opened)).toEqual(['failed', 'failed', 'failed', 'failed']);
  expect(requests).toHaveLength(4);
});

test('rememberAttachmentBlob makes a local file available without a download', () => {
  rememberAttachmentBlob('https://a.example/x', undefined, new Blob(['mine']));
  expect(cachedAttachmentUrl('https://a.example/x')).toMatch(/^blob:/);
  expect(cachedAttachmentUrl('https://a.example/x', { key: 'aa', nonce: 'bb' })).toBeUndefined();
});

const fetchBytes = (urls: readonly string[], options?: AttachmentFetchOptions) =>
  fetchAttachment(urls, async (bytes) => bytes, options);

test.each([
  ['longer than declared', { 'content-length': '4' }, 100, 5],
  ['declared above the limit', { 'content-length': '500' }, 100, 500],
  ['above the limit without a declared length', {}, 4, 5],
])('a body %s is rejected without trying other servers', async (_, headers, maxBytes, byteSize) => {
  server.set('https://a.example/x', () => new Response('12345', { headers }));
  const sources = ['https://a.example/x', 'https://b.example/x'];
  await expect(fetchBytes(sources, { maxBytes })).rejects.toMatchObject({
    name: 'FileTooLargeError',
    byteSize,
  });
  expect(requests).toHaveLength(1);
});

test('no timeout is left after a server has responded', async () => {
  server.set('https://a.example/x', () => new Response('12345'));
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  const download = fetchBytes(['https://missing.example/x', 'https://a.example/x']);
  const [bytes, waiting] = [await download, vi.getTimerCount()];
  vi.useRealTimers();
  expect([bytes.length, waiting]).toEqual([5, 0]);
});

test('if a server stalls during a download, the next server is tried', async () => {
  const stalled = () => new Response(new ReadableStream({ start: (body) => body.enqueue(new Uint8Array(1)) }));
  server.set('https://a.example/x', stalled);
  server.set('https://b.example/x', () => new Response('12345'));
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  const download = fetchBytes(['https://a.example/x', 'https://b.example/x']);
  await vi.waitFor(() => vi.advanceTimersByTimeAsync(10_000).then(() => expect(requests).toHaveLength(2)));
  vi.useRealTimers();
  expect((await download).length).toBe(5);
});

test('fetchAttachmentBytes reports its progress, and the reason for a failure', async () => {
  server.set('https://a.example/x', () => new Response('12345', { headers: { 'content-length': '5' } }));
  const onProgress = vi.fn<(fraction: number) => void>();
  expect(await fetchBytes(['https://a.example/x'], { onProgress })).toEqual(new TextEncoder().encode('12345'));
  expect(onProgress).toHaveBeenLastCalledWith(1);
  await expect(fetchBytes(['https://c.example/x'])).rejects.toThrow('attachment fetch failed: HTTP 404');
  await expect(fetchBytes([])).rejects.toThrow('no source');
});

test.each([
  [`https://a.example/${HASH}.jpeg?x=1`, HASH.toLowerCase()],
  [`https://a.example/a${HASH}`, undefined],
  [`https://a.example/${HASH}.ninechars`, undefined],
  [`https://p.example/?w=1&url=${encodeURIComponent(`https://a.example/x/${HASH}`)}`, HASH.toLowerCase()],
  [`data:,${HASH}`, undefined],
])('mediaHashOfUrl reads %s as the hash %s', (url, hash) => expect(mediaHashOfUrl(url)).toBe(hash));

test.each([
  ['text/html; charset=utf-8', 'application/octet-stream'],
  ['Application/XHTML+xml', 'application/octet-stream'],
  ['text/javascript', 'application/octet-stream'],
  ['', 'application/octet-stream'],
  ['image/svg+xml', 'application/octet-stream'],
  ['Image/PNG', 'image/png'],
])('safeBlobType turns %j into %s', (type, safe) => expect(safeBlobType(type)).toBe(safe));
