// How much script the page of somebody who is signed in loads, workers not counted.
import { brotliCompressSync } from 'node:zlib';
import type { Page } from 'playwright-core';
import { LAST_WORDS } from './network/seed-conversation.ts';

const KILOBYTE = 1_000;
/** After the page has been asked for. */
const SETTLED_MS = 6_000;

export interface PageScripts {
  /** Until the conversation can be read, in kilobytes as they travel. */
  readonly firstKb: number;
  readonly settledKb: number;
}

/** Loads the main chat anew. */
export async function measurePageScripts(page: Page): Promise<PageScripts> {
  const sizes = new Map<string, Promise<number>>();
  page.on('response', (response) => {
    const url = response.url();
    if (!new URL(url).pathname.endsWith('.js') || url.includes('worker')) return;
    sizes.set(
      url,
      response.body().then((body) => brotliCompressSync(body).length / KILOBYTE),
    );
  });
  await page.addInitScript((words) => {
    const watcher = new MutationObserver(() => {
      if (!document.body?.textContent.includes(words)) return;
      performance.mark('readable');
      watcher.disconnect();
    });
    watcher.observe(document, { childList: true, subtree: true });
  }, LAST_WORDS);
  const asked = page.waitForRequest(/\/assets\/page-.*\.js/);
  await page.reload({ waitUntil: 'commit' });
  await asked;
  await page.waitForTimeout(SETTLED_MS);
  await page.waitForFunction(() => performance.getEntriesByName('readable').length > 0);

  const first = await page.evaluate(() => {
    const shownMs = performance.getEntriesByName('readable')[0]?.startTime ?? 0;
    return performance.getEntriesByType('resource').flatMap(({ name, startTime }) => (startTime < shownMs ? name : []));
  });
  const total = async (urls: Iterable<string>) =>
    (await Promise.all([...urls].flatMap((url) => sizes.get(url) ?? []))).reduce((sum, size) => sum + size, 0);
  return { firstKb: await total(first), settledKb: await total(sizes.keys()) };
}
