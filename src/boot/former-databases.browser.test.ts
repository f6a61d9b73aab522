// Several tabs that start at the same time, with the locks of a real browser.
import { expect, test, vi } from 'vitest';
import { FORMER_DATABASES_LOCK } from '#src/core/names/databases.ts';
import { requested } from '#src/core/store/idb.ts';
import { renameLegacyDatabases } from './former-databases.ts';

const names = async () => (await indexedDB.databases()).map(({ name }) => name);

test('renameLegacyDatabases waits for the tab that holds the lock, but only until a time-out', async () => {
  const request = indexedDB.open('sarvik-push-state', 2);
  request.onupgradeneeded = () => request.result.createObjectStore('notes').put('note', 'key');
  (await requested(request)).close();
  const sleeping = navigator.locks.request(FORMER_DATABASES_LOCK, () => new Promise(() => {})).catch(() => 'robbed');
  const timeout = AbortSignal.timeout.bind(AbortSignal);
  const patience = vi.spyOn(AbortSignal, 'timeout').mockImplementation((ms) => timeout(ms / 60));

  const start = renameLegacyDatabases();
  await expect.poll(() => patience.mock.calls.length).toBe(1);
  expect(await names()).not.toContain('ostrel-push-state');
  await start;
  expect(await names()).toContain('ostrel-push-state');
  expect(await sleeping).toBe('robbed');
  patience.mockRestore();
});
