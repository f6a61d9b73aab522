// Serves the folder `sandbox/` on every subdomain of a domain, like a deployment.
import { createReadStream } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { MAX_HEADER_BYTES, SITE_NAME } from '../site-name.ts';

const FILES: Readonly<Record<string, readonly [file: string, type: string]>> = {
  '/': ['index.html', 'text/html; charset=utf-8'],
  '/sandbox-worker.js': ['sandbox-worker.js', 'text/javascript; charset=utf-8'],
};

/** Sent with every response, because a mini-app can access all pages of its origin, including error pages. */
const HEADERS = {
  'Content-Security-Policy': "default-src 'none'; script-src 'self'; worker-src 'self'; form-action 'none'",
  'Origin-Agent-Cluster': '?1',
  'X-Content-Type-Options': 'nosniff',
  'Cache-Control': 'no-cache',
};

export interface SandboxServer {
  /** Includes the port. */
  readonly domain: string;
  close(): Promise<void>;
}

export async function startSandboxServer(): Promise<SandboxServer> {
  const server = createServer({ maxHeaderSize: MAX_HEADER_BYTES }, (request, response) => {
    const [path = ''] = (request.url ?? '').split('?');
    const [file, type] = FILES[path] ?? [];
    for (const [name, value] of Object.entries(HEADERS)) response.setHeader(name, value);
    if (!file || !type) return void response.writeHead(404).end();
    response.setHeader('Content-Type', type);
    createReadStream(`sandbox/${file}`).pipe(response);
  });
  await new Promise<void>((resolve, reject) => server.once('error', reject).listen(0, '127.0.0.1', resolve));
  return {
    domain: `${SITE_NAME}:${(server.address() as AddressInfo).port}`,
    async close() {
      server.closeAllConnections();
      await new Promise((resolve) => server.close(resolve));
    },
  };
}
