// Compares the event store with plain IndexedDB. Each contains 100,000 events.
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { chromium, type Page } from 'playwright-core';
import { build } from 'vite';
import { CHROMIUM_ARGS, chromiumPath } from '../chromium.ts';
import type { StoreSide, StoreTask } from './event-store-page.ts';

/** On `globalThis`, because the test runner may load the modules again for each benchmark. */
const shared = globalThis as { eventStorePage?: Promise<Page> };

/** One benchmark. All of them share a page, which is filled only once. */
export async function compareEventStores(name: string, task: StoreTask, atMost = 1.25) {
  const page = await (shared.eventStorePage ??= openPage());
  const run = (side: StoreSide) =>
    page.evaluate(([what, on]) => (globalThis as unknown as StorePage).runStoreTask(what, on), [task, side] as const);
  return { name, peer: 'bare IndexedDB', atMost, ours: () => run('ours'), theirs: () => run('theirs') };
}

interface StorePage {
  runStoreTask(task: StoreTask, side: StoreSide): Promise<void>;
}

async function openPage(): Promise<Page> {
  const script = await bundlePage();
  // A page can use IndexedDB only if it has an origin.
  const server = createServer((request, response) => {
    const isScript = request.url === '/page.js';
    response.setHeader('content-type', isScript ? 'text/javascript' : 'text/html');
    response.end(isScript ? script : '<!doctype html><script type="module" src="/page.js"></script>');
  });
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  server.unref();
  const browser = await chromium.launch({ executablePath: chromiumPath(), args: CHROMIUM_ARGS });
  const page = await browser.newPage();
  page.setDefaultTimeout(0);
  await page.goto(`http://127.0.0.1:${(server.address() as AddressInfo).port}/`);
  await page.waitForFunction(() => 'runStoreTask' in globalThis);
  for (const side of ['ours', 'theirs'] as const) {
    await page.evaluate((on) => (globalThis as unknown as StorePage).runStoreTask('fill', on), side);
  }
  return page;
}

async function bundlePage(): Promise<string> {
  const bundle = await build({
    configFile: false,
    logLevel: 'error',
    build: { write: false, target: 'esnext', lib: { entry: 'test/bench/event-store-page.ts', formats: ['es'] } },
  });
  const [result] = [bundle].flat();
  return result && 'output' in result ? result.output[0].code : '';
}
