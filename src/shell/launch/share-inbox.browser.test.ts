import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { SHARE_INBOX_CACHE } from '#src/core/names/databases.ts';
import { setPendingShare, takePendingShare } from './pending-share.ts';
import { answerShare, dropSharedFiles, readSharedFiles } from './share-inbox.ts';

beforeEach(() => caches.delete(SHARE_INBOX_CACHE));
afterEach(() => void vi.restoreAllMocks());

/** Simulates the request that the browser sends when the app is chosen in the share sheet. */
async function share(files: readonly File[], texts: Record<string, string> = {}): Promise<URL> {
  const form = new FormData();
  for (const [name, text] of Object.entries({ title: '', text: '', url: '', ...texts })) form.set(name, text);
  files.forEach((file) => form.append('files', file));
  const redirect = vi.spyOn(Response, 'redirect');
  await answerShare(new Request('/share', { method: 'POST', body: form }));
  return new URL(String(redirect.mock.lastCall?.[0]));
}

const describe = (files: readonly File[]) =>
  Promise.all(files.map(async (file) => [file.name, file.type, await file.text()]));

test('shared files are kept in order until a composer takes them', async () => {
  const files = Array.from({ length: 12 }, (_, at) => new File([`${at}`], `${at}% ä.txt`, { type: 'text/x-own' }));
  const page = await share(files, { text: 'Look & see', url: 'https://a.example/?b=1&c=2' });
  const { inbox = '', ...texts } = Object.fromEntries(page.searchParams);
  expect([page.pathname, texts]).toEqual(['/share', { text: 'Look & see', url: 'https://a.example/?b=1&c=2' }]);
  const shared = await describe(files);
  // A reloaded page still finds them.
  expect(await describe(await readSharedFiles(inbox))).toEqual(shared);
  const found = await readSharedFiles(inbox);
  expect(await describe(found)).toEqual(shared);

  setPendingShare({ text: '', files: found, inboxId: inbox }, '/dm/x');
  expect(takePendingShare('/dm/y')).toBeUndefined();
  expect(await readSharedFiles(inbox)).toHaveLength(12);
  const taken = takePendingShare('/dm/x');
  await expect.poll(() => readSharedFiles(inbox)).toEqual([]);
  expect(await describe(taken?.files ?? [])).toEqual(shared);
});

test('each share keeps its own files, which are deleted after a day', async () => {
  const [first, second] = [await share([new File(['1'], 'one')]), await share([new File(['2'], 'two')])];
  const [firstId = '', secondId = ''] = [first, second].map((page) => page.searchParams.get('inbox') ?? '');
  await dropSharedFiles(firstId);
  expect(await readSharedFiles(firstId)).toEqual([]);
  expect(await readSharedFiles(secondId)).toMatchObject([{ name: 'two' }]);
  const now = Date.now();
  vi.spyOn(Date, 'now').mockReturnValue(now + 25 * 60 * 60_000);
  await share([new File(['3'], 'three')]);
  expect(await readSharedFiles(secondId)).toEqual([]);
});

test('a shared text is stored without an inbox, and other requests are not answered', async () => {
  expect((await share([], { title: 'Ours' })).search).toBe('?title=Ours');
  expect(answerShare(new Request('/share'))).toBeUndefined();
  expect(answerShare(new Request('/other', { method: 'POST' }))).toBeUndefined();
  expect(await readSharedFiles('../../x')).toEqual([]);
});
