import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { type BulkWork, CryptoWorkerPool, cryptoWorkerCount, type CryptoWorker } from './crypto-workers.ts';
import { PassingWorkers } from './passing-workers.ts';
import type { CryptoWorkerJob, SignatureTriple } from './types.ts';

// None of these signatures is valid, so a `true` can only come from a worker.
const triplesOf = (count: number): SignatureTriple[] =>
  Array.from({ length: count }, () => ({ sig: '', id: '', pubkey: '' }));

beforeEach(() => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
});
afterEach(() => {
  vi.useRealTimers();
});

/** A worker with scripted answers. */
function scriptedWorker(answer: (count: number) => unknown[] | undefined) {
  const sizes: number[] = [];
  const worker: CryptoWorker = {
    onmessage: null,
    onerror: null,
    terminate: vi.fn<() => void>(),
    postMessage(job: CryptoWorkerJob) {
      const count = Object.values(job).find(Array.isArray)?.length ?? 0;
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
])('%i signatures are split among three workers if there are at least 24', async (count, sizes) => {
  const workers = [scriptedWorker(yes), scriptedWorker(yes), scriptedWorker(yes)];
  const pool = new CryptoWorkerPool(workers.map(({ worker }) => worker));
  expect(await pool.verify(triplesOf(count))).toEqual(Array.from({ length: count }, () => count >= 24));
  expect(workers.map((each) => each.sizes)).toEqual(sizes);
});

test('checkKeys sends each worker its share of 1,000 keys in one job', async () => {
  const workers = [scriptedWorker(yes), scriptedWorker(yes)];
  const pool = new CryptoWorkerPool(workers.map(({ worker }) => worker));
  expect(await pool.checkKeys(Array.from({ length: 1_000 }, () => ''))).toEqual(yes(1_000));
  expect(workers.map(({ sizes }) => sizes)).toEqual([[500], [500]]);
});

test('the main thread checks what a worker leaves unanswered, and a hung worker is terminated', async () => {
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

test('PassingWorkers starts once small batches add up, and terminates after 30 idle seconds', async () => {
  vi.stubGlobal('Worker', class {});
  const started: CryptoWorker[] = [];
  const start = () => {
    const { worker } = scriptedWorker(yes);
    started.push(worker);
    return worker;
  };
  const work: BulkWork<SignatureTriple, boolean> = {
    threshold: 10,
    deadlineMs: 50,
    jobOf: (triples) => ({ op: 'verify', triples }),
    runHere: async (triples) => triples.map(() => false),
    normalize: (result) => result === true,
  };
  const passing = new PassingWorkers(start, { starting: 60, waiting: 100 });
  const useWorkers = async (count: number) => (await passing.run(triplesOf(count), work)).every(Boolean);
  const used: boolean[] = [];
  for (const count of [30, 9, 30, 10, 9]) used.push(await useWorkers(count));
  expect(used).toEqual([false, false, false, true, false]);
  await vi.advanceTimersByTimeAsync(30_000);
  for (const { terminate } of started) expect(terminate).toHaveBeenCalled();
  expect([await useWorkers(30), await useWorkers(100)]).toEqual([false, true]);
  await vi.advanceTimersByTimeAsync(30_000);
  passing.prepare();
  expect(await useWorkers(30)).toBe(true);
  vi.unstubAllGlobals();
});

test('cryptoWorkerCount leaves one processor to the page, and is at most four', () => {
  expect([1, 2, 4, 16].map(cryptoWorkerCount)).toEqual([1, 1, 3, 4]);
});
