// Pages for rows that measure what only a browser does.
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import tailwindcss from '@tailwindcss/vite';
import react from '@vitejs/plugin-react';
import { chromium, type Page } from 'playwright-core';
import { build } from 'vite';
import { CHROMIUM_ARGS, chromiumPath } from '../chromium.ts';

const HTML = `<!doctype html>
<html class="dark"><link rel="stylesheet" href="/page.css"><body><script type="module" src="/page.js"></script>`;

/** Builds a file as the program is built. Each call of the result opens it anew, with what follows the "#". */
export async function serveBrowserPage(entry: string): Promise<(hash: string) => Promise<Page>> {
  const files = await bundle(entry);
  const server = createServer((request, response) => {
    const type = { '/page.js': 'text/javascript', '/page.css': 'text/css' }[request.url ?? ''] ?? 'text/html';
    response.setHeader('content-type', type);
    response.end(files[type as keyof typeof files] ?? HTML);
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

async function bundle(entry: string): Promise<{ 'text/javascript': string; 'text/css': string }> {
  process.env.NODE_ENV = 'production'; // the runner of the benchmark has set another
  const result = await build({
    configFile: false,
    logLevel: 'error',
    define: { 'process.env.NODE_ENV': '"production"' },
    plugins: [react({ compiler: true }), tailwindcss()],
    build: { write: false, target: 'esnext', lib: { entry, formats: ['es'] } },
  });
  const outputs = [result].flat().flatMap((each) => ('output' in each ? each.output : []));
  const textOf = (ending: string) =>
    outputs
      .filter(({ fileName }) => fileName.endsWith(ending))
      .map((file) => (file.type === 'chunk' ? file.code : String(file.source)))
      .join('\n');
  return { 'text/javascript': textOf('.js'), 'text/css': textOf('.css') };
}
