// Runs the app's web workers in Node's worker threads.
import { Worker } from 'node:worker_threads';
import { build } from 'vite';
import type { CryptoWorker } from '#src/core/relay/crypto-workers.ts';

/** The parts of a worker's global scope that Node's threads lack. */
const WORKER_SCOPE = `
import { parentPort } from 'node:worker_threads';
globalThis.self = { postMessage: (data) => parentPort.postMessage(data) };
parentPort.on('message', (data) => self.onmessage({ data }));
`;

/**
 * Bundles the worker in memory and returns it as a `data:` URL, so no file is written. The scope
 * comes before the bundle, because the worker's code expects `self` to exist when it runs.
 */
export async function bundleWorker(entry: string): Promise<URL> {
  const bundle = await build({
    configFile: false,
    logLevel: 'error',
    build: { write: false, assetsInlineLimit: Infinity, lib: { entry, formats: ['es'] }, minify: false },
  });
  // Vite returns one result or an array of them, depending on the configuration.
  const [result] = [bundle].flat();
  const code = result && 'output' in result ? result.output[0].code : '';
  return new URL(`data:text/javascript,${encodeURIComponent(WORKER_SCOPE + code)}`);
}

export function startWorker(script: URL): CryptoWorker {
  const thread = new Worker(script);
  const worker: CryptoWorker = {
    onmessage: null,
    onerror: null,
    postMessage: (message: unknown) => thread.postMessage(message),
    terminate: () => void thread.terminate(),
  };
  // The handler is looked up for each message, so callers can set `onmessage` after this function
  // returns. Messages that arrive without a handler are dropped.
  thread.on('message', (data) => Reflect.apply(worker.onmessage ?? (() => {}), worker, [{ data }]));
  thread.on('error', (error) => Reflect.apply(worker.onerror ?? (() => {}), worker, [error]));
  thread.unref(); // the benchmark can end without it
  return worker;
}
