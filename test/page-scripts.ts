// How much script the page of somebody who is signed in loads, workers not counted.
import { brotliCompressSync } from 'node:zlib';
import type { Page, Request } from 'playwright-core';

const KILOBYTE = 1_000;

/**
 * Loads the main chat anew, until the conversation itself stands with its text box: all that it takes to read and to send.
 * The picture of the last visit, which is there before, doesn't count. In kilobytes as they travel.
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
