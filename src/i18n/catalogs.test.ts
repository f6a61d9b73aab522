import { beforeEach, expect, test, vi } from 'vitest';
import type { MessageCatalog } from './catalogs.ts';

const files = vi.hoisted(() => vi.fn<(address: string) => Promise<MessageCatalog>>());
vi.mock('./catalog-files.ts', () => ({
  catalogAddresses: (language: string) => (language === 'ja' ? ['first', 'others'] : []),
  fetchTexts: files,
}));

const FIRST = { 'common.yes': 'はい', 'notification.call': '着信' };
const OTHERS = { 'settings.title': '設定' };

beforeEach(() => {
  vi.resetModules();
  files.mockReset().mockImplementation((address) => Promise.resolve(address === 'first' ? FIRST : OTHERS));
});

test('loadCatalog adds the remaining texts to the catalog that loadFirstTexts created', async () => {
  const { getLoadedCatalog, loadCatalog, loadFirstTexts, notificationMessages } = await import('./catalogs.ts');
  expect(notificationMessages('ja-JP')).toBeUndefined();
  await loadFirstTexts('ja');
  const catalog = getLoadedCatalog('ja');
  expect(catalog).toEqual(FIRST);
  expect(notificationMessages('ja-JP')).toEqual({ locale: 'ja', messages: { 'notification.call': '着信' } });

  expect(await Promise.all([loadCatalog('ja'), loadCatalog('ja')])).toEqual([catalog, catalog]);
  expect(catalog).toEqual({ ...FIRST, ...OTHERS });
  expect(files.mock.calls).toEqual([['first'], ['others']]);
  expect(await loadCatalog('en')).toBeUndefined();
});

test('loadCatalog fetches again after a failure', async () => {
  const { loadCatalog } = await import('./catalogs.ts');
  files.mockRejectedValueOnce(new TypeError('offline'));
  await expect(loadCatalog('ja')).rejects.toThrow('offline');
  expect(await loadCatalog('ja')).toEqual({ ...FIRST, ...OTHERS });
});

test.each<[string, Error, boolean]>([
  ['rejects without a network', new TypeError('Failed to fetch'), false],
  ['resolves if only the catalog file is missing, so texts stay English', new Error('404'), true],
])('loadLaterTexts %s', async (_, fault, comes) => {
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  const { loadLaterTexts } = await import('./catalogs.ts');
  const { setAppIntl } = await import('./translate.ts');
  const { createAppIntl } = await import('./app-intl.ts');
  await expect(loadLaterTexts()).resolves.toBeUndefined();
  setAppIntl(createAppIntl('ja', {}));
  files.mockRejectedValue(fault);
  const outcome = loadLaterTexts().then(
    () => true,
    () => false,
  );
  expect(await outcome).toBe(comes);
});
