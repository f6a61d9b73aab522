// Serves the web app with the local network's settings: the built app, as users get it, or the sources.
import { createReadStream } from 'node:fs';
import { readFile, stat } from 'node:fs/promises';
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http';
import { extname, join, resolve, sep } from 'node:path';
import { promisify } from 'node:util';
import { brotliCompress, type BrotliOptions, constants, gzip } from 'node:zlib';
import { build, createServer as createDevServer } from 'vite';
import { securityHeader } from '#src/boot/security-policy.ts';
import { inBrowsers, MAX_HEADER_BYTES, SITE_NAME } from './site-name.ts';

export type AppKind = 'built' | 'dev';

export interface AppServerOptions {
  readonly kind: AppKind;
  readonly port: number;
  /** The port of the socket that reloads the page when the sources change. Only for the sources. */
  readonly socketPort: number;
  /** Where the built app is written. */
  readonly folder: string;
  /** Where the app has already been built, if anywhere. */
  readonly builtIn?: string;
  readonly settings: Readonly<Record<string, string>>;
  /** The built app is served a second time on this port, with these settings in addition. */
  readonly second: { readonly port: number; readonly settings: Readonly<Record<string, string>> };
}

const TYPES: Readonly<Record<string, string>> = {
  '.html': 'text/html; charset=utf-8',
  '.js': 'text/javascript; charset=utf-8',
  '.css': 'text/css; charset=utf-8',
  '.json': 'application/json',
  '.map': 'application/json',
  '.webmanifest': 'application/manifest+json',
  '.svg': 'image/svg+xml',
  '.png': 'image/png',
  '.ico': 'image/x-icon',
  '.wasm': 'application/wasm',
  '.woff2': 'font/woff2',
  '.woff': 'font/woff',
  '.md': 'text/markdown; charset=utf-8',
  '.txt': 'text/plain; charset=utf-8',
};

/** Only these are compressed. Pictures and fonts already are. */
const COMPRESSED: ReadonlySet<string> = new Set([
  '.html',
  '.js',
  '.css',
  '.json',
  '.map',
  '.webmanifest',
  '.svg',
  '.wasm',
  '.md',
]);

/** A low quality that is fast and compresses well enough. */
const BROTLI = { params: { [constants.BROTLI_PARAM_QUALITY]: 4 } };
const COMPRESS = {
  br: (data: Buffer) => promisify<Buffer, BrotliOptions, Buffer>(brotliCompress)(data, BROTLI),
  gzip: (data: Buffer) => promisify<Buffer, Buffer>(gzip)(data),
};

function encodingFor({ headers }: IncomingMessage): keyof typeof COMPRESS | undefined {
  const accepted = String(headers['accept-encoding'] ?? '').split(/[\s,;]+/);
  return (['br', 'gzip'] as const).find((name) => accepted.includes(name));
}

export async function startAppServer(options: AppServerOptions): Promise<{ close(): Promise<void> }> {
  return options.kind === 'dev' ? serveSources(options, scriptOf(options.settings)) : serveBuilt(options);
}

const scriptOf = (settings: AppServerOptions['settings']) => `globalThis.ENV = ${JSON.stringify(settings)};\n`;

async function serveSources({ port, socketPort }: AppServerOptions, settings: string) {
  const server = await createDevServer({
    logLevel: 'warn',
    server: { host: 'localhost', port, strictPort: true, hmr: { port: socketPort } },
    // Finds all packages at the start. If one were found later, the page would reload while it is in use.
    optimizeDeps: { entries: ['src/**/*.{ts,tsx}'] },
    plugins: [
      {
        name: 'network-settings',
        configureServer: ({ middlewares }) => {
          middlewares.use('/env.js', (request, response) => sendSettings(request, response, settings, port));
        },
      },
    ],
  });
  await server.listen();
  return server;
}

/** `script` is the path of a module that is added to the page. */
export async function buildApp(folder: string, script?: string): Promise<void> {
  process.env.OSTREL_LOOPBACK = '1';
  // The process may have another value, which would create a development build.
  process.env.NODE_ENV = 'production';
  const tag = { tag: 'script', attrs: { type: 'module', src: `/${script}` } };
  const addScript = { name: 'add-script', transformIndexHtml: { order: 'pre', handler: () => [tag] } } as const;
  await build({
    mode: 'production',
    logLevel: 'warn',
    plugins: script ? [addScript] : [],
    build: { outDir: resolve(folder), emptyOutDir: true, reportCompressedSize: false },
  });
}

async function serveBuilt({ port, folder, builtIn, second, settings }: AppServerOptions) {
  const root = resolve(builtIn ?? join(folder, 'app'));
  if (!builtIn) await buildApp(root);
  const servers = await Promise.all([
    serveFolder(root, port, scriptOf(settings)),
    serveFolder(root, second.port, scriptOf({ ...settings, ...second.settings })),
  ]);
  return {
    async close() {
      await Promise.all(servers.map((server) => server.close()));
    },
  };
}

/** Serves a folder like any web server of a single-page app: paths without a file get the page. */
export async function serveFolder(root: string, port: number, settings: string): Promise<{ close(): Promise<void> }> {
  const policy = securityHeader({ allowLoopback: true });
  const compressed = new Map<string, Promise<Buffer>>();

  const server = createServer({ maxHeaderSize: MAX_HEADER_BYTES }, (request, response) => {
    answer(request, response).catch(() => response.writeHead(500).end());
  });
  async function answer(request: IncomingMessage, response: ServerResponse): Promise<void> {
    const path = decodeURIComponent(new URL(request.url ?? '/', 'http://localhost').pathname);
    response.setHeader('Content-Security-Policy', policy);
    response.setHeader('X-Content-Type-Options', 'nosniff');
    // A page that opened this one must not be able to replace it later.
    response.setHeader('Cross-Origin-Opener-Policy', 'same-origin');
    if (path === '/env.js') return sendSettings(request, response, settings, port);
    const file = join(root, path);
    const isFile = file.startsWith(root + sep) && (await isRegularFile(file));
    // Every other path is a page of the app, even if it looks like a file. But a missing asset is an error.
    const mayBePage = !path.startsWith('/assets/') && (!extname(path) || isNavigation(request));
    if (!isFile && !mayBePage) return void response.writeHead(404).end();
    const name = isFile ? file : join(root, 'index.html');
    response.setHeader('Content-Type', TYPES[extname(name)] ?? 'application/octet-stream');
    response.setHeader('Cache-Control', path.startsWith('/assets/') ? 'max-age=31536000, immutable' : 'no-cache');
    const encoding = COMPRESSED.has(extname(name)) ? encodingFor(request) : undefined;
    if (!encoding) return void createReadStream(name).pipe(response);
    const key = `${encoding} ${name}`;
    const body = compressed.get(key) ?? readFile(name).then(COMPRESS[encoding]);
    // Only assets are cached, because other files can change without getting a new name.
    if (path.startsWith('/assets/')) compressed.set(key, body);
    response.setHeader('Vary', 'Accept-Encoding');
    response.setHeader('Content-Encoding', encoding).end(await body);
  }

  await new Promise<void>((done, fail) => server.once('error', fail).listen(port, 'localhost', done));
  return {
    async close() {
      server.closeAllConnections();
      await new Promise((done) => server.close(done));
    },
  };
}

/**
 * If the page was opened as `ostrel.localhost`, its settings contain that name instead of `localhost`: the user isn't
 * signed in on the other origin.
 */
function sendSettings({ headers }: IncomingMessage, response: ServerResponse, settings: string, port: number): void {
  const isNamed = headers.host === `${SITE_NAME}:${port}`;
  const site = new RegExp(`//localhost:${port}(?!\\d)`, 'g');
  response.setHeader('Content-Type', TYPES['.js']!);
  response.setHeader('Cache-Control', 'no-cache');
  response.end(isNamed ? settings.replace(site, inBrowsers) : settings);
}

const isNavigation = ({ headers }: IncomingMessage): boolean => headers.accept?.includes('text/html') === true;

const isRegularFile = (path: string): Promise<boolean> =>
  stat(path).then(
    (entry) => entry.isFile(),
    () => false,
  );
