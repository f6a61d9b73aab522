// Pages for benchmarks that need a browser.
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import tailwindcss from '@tailwindcss/vite';
import react from '@vitejs/plugin-react';
import { chromium, type Page } from 'playwright-core';
import { build } from 'vite';
import { CHROMIUM_ARGS, chromiumPath } from '../chromium.ts';

const TYPES: Readonly<Record<string, string>> = { js: 'text/javascript', css: 'text/css', wasm: 'application/wasm' };

/**
 * Builds a module like the app and serves it. Each call of the returned function opens the page again, with `hash` as
 * its URL's fragment.
 */
export async function serveBrowserPage(entry: string): Promise<(hash: string) => Promise<Page>> {
  const files = await bundle(entry);
  const server = createServer((request, response) => {
    const path = request.url ?? '/';
    response.setHeader('content-type', TYPES[path.split('.').at(-1) ?? ''] ?? 'text/html');
    response.end(files.get(path));
  });
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  server.unref();
  const browser = await chromium.launch({ executablePath: chromiumPath(), args: CHROMIUM_ARGS });
  return async (hash) => {
    const page = await browser.newPage({ viewport: { width: 1200, height: 900 } });
    await page.goto(`http://127.0.0.1:${(server.address() as AddressInfo).port}/#${hash}`);
    return page;
  };
}

/** The page's files, by path. */
export async function bundle(entry: string): Promise<ReadonlyMap<string, string | Uint8Array>> {
  process.env.NODE_ENV = 'production'; // the runner has set another value
  const result = await build({
    configFile: false,
    logLevel: 'error',
    define: { 'process.env.NODE_ENV': '"production"' },
    plugins: [react({ compiler: true }), tailwindcss()],
    build: { write: false, target: 'esnext', lib: { entry, formats: ['es'], fileName: 'page', cssFileName: 'page' } },
  });
  const outputs = [result].flat().flatMap((each) => ('output' in each ? each.output : []));
  const html = `<!doctype html>
<html class="dark"><link rel="stylesheet" href="/page.css"><body><script type="module" src="/page.js"></script>`;
  return new Map([
    ['/', html],
    ...outputs.map((file) => [`/${file.fileName}`, file.type === 'chunk' ? file.code : file.source] as const),
  ]);
}
