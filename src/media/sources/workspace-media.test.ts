import { generateSecretKey } from 'nostr-tools/pure';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { SecretKeySigner } from '#src/accounts/signers/secret-key-signer.ts';
import type { Release } from '#src/core/contracts/release.ts';
import { fetchVelkMedia, isVelkMediaUrl } from '#src/shell/ui/people/velk-media.ts';
import { markVelkHost, startWorkspaceMedia } from './workspace-media.ts';

const FILE = `https://work.example/media/${'ab'.repeat(32)}`;
const server = vi.fn<(url: string, init: RequestInit) => Promise<Response>>();
const signer = new SecretKeySigner(generateSecretKey());
const sign = vi.spyOn(signer, 'signEvent');
/** Leaves out the signer's own code, which is fetched too. */
const downloads = () => server.mock.calls.filter(([url]) => String(url).startsWith(FILE)).length;
let stop: Release;
beforeEach(() => {
  vi.stubGlobal('fetch', server);
  server.mockReset().mockImplementation(async () => new Response('picture'));
  sign.mockClear();
  markVelkHost('wss://work.example');
  stop = startWorkspaceMedia(signer);
});
afterEach(() => {
  stop();
  vi.unstubAllGlobals();
});
const load = (signal = new AbortController().signal) => fetchVelkMedia(`${FILE}.webp`, signal);

test.each([
  [`${FILE}.thumb.webp`, true],
  [FILE, true],
  [FILE.slice(0, -1), false],
  [FILE.replace('work', 'other'), false],
])('isVelkMediaUrl for %s: %s', (url, isGuarded) => expect(isVelkMediaUrl(url)).toBe(isGuarded));

test('concurrent requests for a file share one download, also if the first request is aborted', async () => {
  const first = new AbortController();
  const left = load(first.signal);
  const stayed = load();
  first.abort();
  await expect(left).rejects.toThrow('aborted');
  expect(await stayed).toMatch(/^blob:/);
  expect(await load()).toBe(await stayed);
  expect([downloads(), sign.mock.calls.length]).toEqual([1, 1]);
});

test('a signature that the server rejects is renewed once for all files', async () => {
  await load();
  server.mockImplementation(async () => new Response('', { status: 401 }));
  const others = ['', '.png', '.gif'].map((ending) => fetchVelkMedia(FILE + ending, new AbortController().signal));
  for (const other of others) await expect(other).rejects.toThrow('401');
  expect([downloads(), sign.mock.calls.length]).toEqual([7, 2]);
});

test('workspace media stays cached until the last disposer is called, and can’t be loaded afterwards', async () => {
  const file = await load();
  startWorkspaceMedia(signer)();
  expect(await load()).toBe(file);
  stop();
  expect(isVelkMediaUrl(FILE)).toBe(false);
  await expect(load()).rejects.toThrow();
});
