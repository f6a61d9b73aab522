// Checking in bulk must grow with the processors. The program's own worker runs here on Node's threads.
import { Worker } from 'node:worker_threads';
import { finalizeEvent, generateSecretKey } from 'nostr-tools/pure';
import { build } from 'vite';
import { CryptoWorkerPool, type CryptoWorker } from '#src/core/relay/crypto-workers.ts';

const EVENTS = 2_000;
const ENTRY = 'src/core/relay/crypto.worker.ts';

/** What a browser's worker has and a thread of Node lacks. */
const WORKER_SCOPE = `
import { parentPort } from 'node:worker_threads';
globalThis.self = { postMessage: (data) => parentPort.postMessage(data) };
parentPort.on('message', (data) => self.onmessage({ data }));
`;

async function bundleWorker(): Promise<URL> {
  const bundle = await build({
    configFile: false,
    logLevel: 'error',
    build: { write: false, assetsInlineLimit: Infinity, lib: { entry: ENTRY, formats: ['es'] }, minify: false },
  });
  const [result] = [bundle].flat();
  const code = result && 'output' in result ? result.output[0].code : '';
  return new URL(`data:text/javascript,${encodeURIComponent(WORKER_SCOPE + code)}`);
}

function startWorker(script: URL): CryptoWorker {
  const thread = new Worker(script);
  const worker: CryptoWorker = {
    onmessage: null,
    onerror: null,
    postMessage: (message: unknown) => thread.postMessage(message),
    terminate: () => void thread.terminate(),
  };
  thread.on('message', (data) => Reflect.apply(worker.onmessage ?? (() => {}), worker, [{ data }]));
  thread.on('error', (error) => Reflect.apply(worker.onerror ?? (() => {}), worker, [error]));
  thread.unref(); // the benchmark ends without waiting for it
  return worker;
}

const script = await bundleWorker();
const four = new CryptoWorkerPool(Array.from({ length: 4 }, () => startWorker(script)));
const one = new CryptoWorkerPool([startWorker(script)]);

const { id, sig, pubkey } = finalizeEvent({ kind: 1, created_at: 1, tags: [], content: '' }, generateSecretKey());
const triples = Array.from({ length: EVENTS }, () => ({ id, sig, pubkey }));

async function check(pool: CryptoWorkerPool): Promise<void> {
  const verdicts = await pool.verify(triples);
  if (verdicts.length !== EVENTS || verdicts.includes(false)) throw new Error('a valid event was refused');
}

// The first job waits for the compiled module.
await Promise.all([check(four), check(one)]);

export default {
  name: `check ${EVENTS} signatures, four workers`,
  peer: 'one worker',
  atLeast: 3,
  ours: () => check(four),
  theirs: () => check(one),
};
