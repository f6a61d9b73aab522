import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { CryptoWorkerPool, cryptoWorkerCount, type CryptoWorker } from './crypto-workers.ts';
import type { CryptoWorkerJob, SignatureTriple } from './types.ts';

// Nothing here is a valid signature, so a `true` can only come from a worker.
const triplesOf = (count: number): SignatureTriple[] =>
  Array.from({ length: count }, () => ({ sig: '', id: '', pubkey: '' }));

beforeEach(() => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
});
afterEach(() => {
  vi.useRealTimers();
});

/** Answers each job as it is told to. */
function scriptedWorker(answer: (count: number) => unknown[] | undefined) {
  const sizes: number[] = [];
  const worker: CryptoWorker = {
    onmessage: null,
    onerror: null,
    terminate: vi.fn<() => void>(),
    postMessage(job: CryptoWorkerJob) {
      const count = job.op === 'verify' ? job.triples.length : job.jobs.length;
      sizes.push(count);
      const results = answer(count);
      const event = { data: { id: job.id, results } } as MessageEvent;
      if (results) queueMicrotask(() => Reflect.apply(worker.onmessage ?? (() => {}), worker, [event]));
    },
  };
  return { worker, sizes };
}

const yes = (count: number): boolean[] => Array.from({ length: count }, () => true);

test.each([
  [23, [[], [], []]],
  [24, [[8], [8], [8]]],
  [25, [[9], [9], [7]]],
])('%i checks are shared out among three workers', async (count, sizes) => {
  const workers = [scriptedWorker(yes), scriptedWorker(yes), scriptedWorker(yes)];
  const pool = new CryptoWorkerPool(workers.map(({ worker }) => worker));
  expect(await pool.verify(triplesOf(count))).toEqual(Array.from({ length: count }, () => count >= 24));
  expect(workers.map((each) => each.sizes)).toEqual(sizes);
});

test('what a worker leaves unanswered is checked here, and a hung one gets no more work', async () => {
  const good = scriptedWorker(yes);
  const short = scriptedWorker(() => [true]);
  const hung = scriptedWorker(() => undefined);
  const pool = new CryptoWorkerPool([good.worker, short.worker, hung.worker]);
  const verdicts = pool.verify(triplesOf(24));
  await vi.advanceTimersByTimeAsync(2_000 + 8 * 50);
  expect(await verdicts).toEqual([...yes(8), ...Array.from({ length: 16 }, () => false)]);
  expect(hung.worker.terminate).toHaveBeenCalled();
  await pool.verify(triplesOf(24));
  expect([good.sizes, hung.sizes]).toEqual([[8, 12], [8]]);
});

test('the page keeps a processor for itself', () => {
  expect([1, 2, 4, 16].map(cryptoWorkerCount)).toEqual([1, 1, 3, 4]);
});
