import { beforeEach, expect, test, vi } from 'vitest';

beforeEach(() => vi.resetModules());

test('isIcannDomain uses a short list until the full one has loaded', async () => {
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

test('loadPublicSuffixes can be retried after a failure', async () => {
  vi.doMock('./top-level-domains.ts', () => Promise.reject(new Error('offline')));
  const { arePublicSuffixesLoaded, loadPublicSuffixes } = await import('./icann-domain.ts');
  await loadPublicSuffixes();
  expect(arePublicSuffixesLoaded()).toBe(false);
  vi.doUnmock('./top-level-domains.ts');
  await loadPublicSuffixes();
  expect(arePublicSuffixesLoaded()).toBe(true);
});

test('watchUnsureHosts loads the full list for the first host that needs it', async () => {
  const { arePublicSuffixesLoaded, isIcannDomain, watchUnsureHosts } = await import('./icann-domain.ts');
  const release = watchUnsureHosts();
  isIcannDomain('a.com');
  await vi.dynamicImportSettled();
  expect(arePublicSuffixesLoaded()).toBe(false);
  isIcannDomain('notes.txt');
  await vi.dynamicImportSettled();
  expect(arePublicSuffixesLoaded()).toBe(true);
  release();
});

test('isIcannDomain agrees with the public suffix list', async () => {
  const { isIcannDomain, loadPublicSuffixes } = await import('./icann-domain.ts');
  const { TOP_LEVEL_DOMAINS } = await import('./top-level-domains.ts');
  const { parse } = await import('tldts-icann');
  await loadPublicSuffixes();
  const hosts = ['a.co.uk', 'a.ck', 'a.рф', 'a.xn--p1ai', 'a.local', 'main.tsx', 'v1.beta'];
  expect(hosts.map((host) => isIcannDomain(host))).toEqual(hosts.map((host) => parse(host).isIcann));
  expect(TOP_LEVEL_DOMAINS.split(' ').filter((name) => !parse(`a.${name}`).isIcann)).toEqual([]);
});
