import { expect, test, vi } from 'vitest';
import { loadCatalog, notificationMessages, type MessageCatalog } from './catalogs.ts';

const japanese = vi.hoisted(() => vi.fn<() => Promise<MessageCatalog>>());
vi.mock('./catalog-files.ts', () => ({ CATALOG_FILES: { './catalogs/ja.json': japanese } }));

test('loads a catalog once, again after a failure, and hands out its notification texts', async () => {
  japanese.mockRejectedValueOnce(new Error('offline'));
  await expect(loadCatalog('ja')).rejects.toThrow('offline');
  expect(notificationMessages('ja-JP')).toBeUndefined();

  const catalog = { 'common.yes': 'はい', 'notification.call': '着信' };
  japanese.mockResolvedValue(catalog);
  expect(await Promise.all([loadCatalog('ja'), loadCatalog('ja')])).toEqual([catalog, catalog]);
  expect(japanese).toHaveBeenCalledTimes(2);
  expect(notificationMessages('ja-JP')).toEqual({ locale: 'ja', messages: { 'notification.call': '着信' } });
  expect(await loadCatalog('en')).toBeUndefined();
});
