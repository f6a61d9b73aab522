// How much script the page of somebody who is signed in loads, workers not counted.
import { brotliCompressSync } from 'node:zlib';
import type { Page, Request } from 'playwright-core';
import { LAST_WORDS } from './network/seed-conversation.ts';

const KILOBYTE = 1_000;

export interface PageScripts {
  /** Until the last messages can be read, be it in the picture of the last visit. In kilobytes as they travel. */
  readonly firstKb: number;
  /** Until the conversation itself stands, with its text box: all that it takes to read and to send. */
  readonly liveKb: number;
}

/** Loads the main chat anew. */
export async function measurePageScripts(page: Page): Promise<PageScripts> {
  const scripts = new Map<string, Request>();
  page.on('request', (request) => {
    const url = request.url();
    if (new URL(url).pathname.endsWith('.js') && !url.includes('worker')) scripts.set(url, request);
  });
  await page.addInitScript((words) => {
    const watcher = new MutationObserver(() => {
      if (!document.body?.textContent.includes(words)) return;
      if (performance.getEntriesByName('readable').length === 0) performance.mark('readable');
      if (!document.querySelector('#root textarea') || !document.querySelector('#root article')) return;
      performance.mark('live');
      watcher.disconnect();
    });
    watcher.observe(document, { childList: true, subtree: true });
  }, LAST_WORDS);
  await page.reload({ waitUntil: 'commit' });
  await page.waitForFunction(() => performance.getEntriesByName('live').length > 0);

  const totalUntil = async (mark: string) => {
    const urls = await page.evaluate((name) => {
      const untilMs = performance.getEntriesByName(name)[0]?.startTime ?? 0;
      const files = performance.getEntriesByType('resource');
      return files.flatMap(({ name: url, startTime }) => (startTime < untilMs ? url : []));
    }, mark);
    const bodies = await Promise.all(urls.map(async (url) => (await scripts.get(url)?.response())?.body()));
    return bodies.reduce((sum, body) => sum + (body ? brotliCompressSync(body).length / KILOBYTE : 0), 0);
  };
  return { firstKb: await totalUntil('readable'), liveKb: await totalUntil('live') };
}
