import { beforeEach, expect, test, vi } from 'vitest';

beforeEach(() => vi.resetModules());

test('a short list answers until the full one has loaded', async () => {
  const { countUnsureAnswers, isIcannDomain, loadPublicSuffixes, subscribePublicSuffixes } =
    await import('./icann-domain.ts');
  const hosts = ['a.com', 'a.co.uk', 'notes.md', 'a.js', '1.2.3.4', 'a.photography', 'notes.txt'];
  expect(hosts.map((host) => isIcannDomain(host))).toEqual([true, true, true, false, false, false, false]);
  expect(hosts.map((host) => isIcannDomain(host, true))).toEqual([true, true, true, false, false, true, true]);
  expect(countUnsureAnswers()).toBe(4);

  const loaded = vi.fn<() => void>();
  subscribePublicSuffixes(loaded);
  await Promise.all([loadPublicSuffixes(), loadPublicSuffixes()]);
  expect(loaded).toHaveBeenCalledTimes(1);
  expect(hosts.map((host) => isIcannDomain(host, true))).toEqual([true, true, true, false, false, true, false]);
  expect(countUnsureAnswers()).toBe(4);
});

test('a list that did not load can be asked for again', async () => {
  vi.doMock('tldts-icann', () => Promise.reject(new Error('offline')));
  const { arePublicSuffixesLoaded, loadPublicSuffixes } = await import('./icann-domain.ts');
  await loadPublicSuffixes();
  expect(arePublicSuffixesLoaded()).toBe(false);
  vi.doUnmock('tldts-icann');
  await loadPublicSuffixes();
  expect(arePublicSuffixesLoaded()).toBe(true);
});
