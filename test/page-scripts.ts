// How much JavaScript the page loads for a user who is signed in, without workers.
import { brotliCompressSync } from 'node:zlib';
import type { Page, Request } from 'playwright-core';

const KILOBYTE = 1_000;

/**
 * Reloads the main chat and returns the compressed size of the scripts that are needed until the live conversation and
 * its text box are shown, in kilobytes. The stored view of the last visit, which is shown before, doesn't count.
 */
export async function measurePageScripts(page: Page): Promise<number> {
  const scripts = new Map<string, Request>();
  page.on('request', (request) => {
    const url = request.url();
    if (new URL(url).pathname.endsWith('.js') && !url.includes('worker')) scripts.set(url, request);
  });
  await page.addInitScript(() => {
    const watcher = new MutationObserver(() => {
      if (!document.querySelector('#root textarea') || !document.querySelector('#root article')) return;
      performance.mark('live');
      watcher.disconnect();
    });
    watcher.observe(document, { childList: true, subtree: true });
  });
  await page.reload({ waitUntil: 'commit' });
  await page.waitForFunction(() => performance.getEntriesByName('live').length > 0);

  const urls = await page.evaluate(() => {
    const liveMs = performance.getEntriesByName('live')[0]?.startTime ?? 0;
    const files = performance.getEntriesByType('resource');
    return files.flatMap(({ name, startTime }) => (startTime < liveMs ? name : []));
  });
  const bodies = await Promise.all(urls.map(async (url) => (await scripts.get(url)?.response())?.body()));
  return bodies.reduce((sum, body) => sum + (body ? brotliCompressSync(body).length / KILOBYTE : 0), 0);
}
