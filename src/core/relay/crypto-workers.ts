// A few workers that verify and create signatures and check public keys in bulk. Whatever they don't answer is done on
// the main thread in short slices, so a failing worker costs time but never changes a result.
import { bytesToHex } from '@noble/hashes/utils.js';
import { mapInSlices } from './in-slices.ts';
import { signatureEngine } from './signature-engine.ts';
import type { CryptoAnswer, CryptoWorkerJob, SignatureTriple, SigningJob } from './types.ts';

/** The part of a worker that the pool uses. */
export type CryptoWorker = Pick<Worker, 'postMessage' | 'terminate' | 'onmessage' | 'onerror'>;

/** How to process a list of items. */
export interface BulkWork<Item, Result> {
  /** With fewer items, the main thread is faster than the round trip to a worker. */
  readonly threshold: number;
  /** How long a worker may take per item. */
  readonly deadlineMs: number;
  /** For fewer items, another worker isn't worth its message. */
  readonly minPart?: number;
  /** The most items that a worker gets at a time. */
  readonly maxPart?: number;
  readonly jobOf: (part: readonly Item[]) => object;
  /** Processes on the main thread what no worker does. */
  readonly runHere: (part: readonly Item[]) => Promise<Result[]>;
  readonly normalize: (result: unknown) => Result;
  /** After an abort nothing more is sent to the workers; `runHere` must check the signal itself. */
  readonly signal?: AbortSignal | undefined;
}

interface PendingJob {
  resolve(results: readonly unknown[] | null): void;
  readonly deadline: ReturnType<typeof setTimeout>;
}

interface PoolMember {
  readonly worker: CryptoWorker;
  readonly pending: Map<number, PendingJob>;
  dead: boolean;
}

/** With fewer signatures, the main thread is faster than the round trip to a worker. */
const VERIFY_THRESHOLD = 24;
const SIGN_THRESHOLD = 2;
const KEYS_THRESHOLD = 500;
const DERIVE_THRESHOLD = 8;
/** Old communities have dozens of keys for each channel, and each message between the page and a worker takes time. */
const MIN_KEYS = 64;
/** With small parts, a fast processor core can take over work from a slow or busy one. */
const MAX_PART = 64;
/** A worker counts as hung when it takes longer than this plus the time per item. */
const DEADLINE_MS = 2_000;
const VERIFY_DEADLINE_MS = 50;
const SIGN_DEADLINE_MS = 100;

/** One per processor core except the page's own, at most four. */
export const cryptoWorkerCount = (processors = globalThis.navigator?.hardwareConcurrency ?? 4): number =>
  Math.max(1, Math.min(4, processors - 1));

export class CryptoWorkerPool {
  readonly #members: readonly PoolMember[];
  #jobCount = 0;

  constructor(workers: readonly CryptoWorker[]) {
    this.#members = workers.map((worker) => {
      const member: PoolMember = { worker, pending: new Map(), dead: false };
      worker.onmessage = ({ data }: MessageEvent<CryptoAnswer>) => settle(member, data.id, data.results);
      worker.onerror = () => retireWorker(member);
      return member;
    });
  }

  /** Returns one boolean per triple, in order. */
  verify(triples: readonly SignatureTriple[]): Promise<boolean[]> {
    return this.run(triples, {
      threshold: VERIFY_THRESHOLD,
      deadlineMs: VERIFY_DEADLINE_MS,
      jobOf: (part) => ({ op: 'verify', triples: part }) satisfies Job,
      runHere: (part) => mapInSlices(part, (triple) => signatureEngine().verify(triple)),
      normalize: (result) => result === true,
    });
  }

  /** Returns one hex signature per job, in order; null if signing is impossible. */
  sign(jobs: readonly SigningJob[]): Promise<(string | null)[]> {
    return this.run(jobs, {
      threshold: SIGN_THRESHOLD,
      deadlineMs: SIGN_DEADLINE_MS,
      minPart: MIN_KEYS,
      // Browsers copy texts to a worker much faster than arrays.
      jobOf: (part) => ({ op: 'sign', jobs: part.map(({ hash, sk }) => [hash, bytesToHex(sk)]) }) satisfies Job,
      runHere: (part) => mapInSlices(part, (job) => signatureEngine().sign(job)),
      normalize: (result) => (typeof result === 'string' ? result : null),
    });
  }

  /** Returns for each text of 64 lowercase hex characters whether it is a public key, in order. */
  checkKeys(keys: readonly string[]): Promise<boolean[]> {
    return this.run(keys, {
      threshold: KEYS_THRESHOLD,
      deadlineMs: VERIFY_DEADLINE_MS,
      // Each takes microseconds, and the answers have to wait whenever the page is busy.
      maxPart: Infinity,
      jobOf: (part) => ({ op: 'checkKeys', keys: part }) satisfies Job,
      runHere: (part) => mapInSlices(part, (key) => signatureEngine().isPublicKey(key)),
      normalize: (result) => result === true,
    });
  }

  /** Returns the public key of each secret key, in order; null for invalid ones. */
  publicKeys(secretKeys: readonly Uint8Array[]): Promise<(string | null)[]> {
    return this.run(secretKeys, {
      threshold: DERIVE_THRESHOLD,
      deadlineMs: SIGN_DEADLINE_MS,
      minPart: MIN_KEYS,
      jobOf: (part) => ({ op: 'publicKeys', secretKeys: part.map(bytesToHex) }) satisfies Job,
      runHere: (part) => mapInSlices(part, (secretKey) => signatureEngine().publicKey(secretKey)),
      normalize: (result) => (typeof result === 'string' ? result : null),
    });
  }

  /** Returns one result per item, in order. */
  async run<Item, Result>(
    items: readonly Item[],
    {
      threshold,
      deadlineMs,
      minPart = 1,
      maxPart = MAX_PART,
      jobOf,
      runHere,
      normalize,
      signal,
    }: BulkWork<Item, Result>,
  ): Promise<Result[]> {
    // The first one gets the most, and several relays can require logins at the same time.
    const members = this.#members.filter(({ dead }) => !dead).toSorted((a, b) => a.pending.size - b.pending.size);
    if (members.length === 0 || items.length < threshold) return runHere(items);
    const partLength = Math.min(maxPart, Math.max(minPart, Math.ceil(items.length / members.length)));
    const parts: Promise<Result[]>[] = [];
    let next = 0;
    const takePart = () => items.slice(next, (next += partLength));
    const work = async (member: PoolMember) => {
      while (!member.dead && next < items.length && !signal?.aborted) {
        const part = takePart();
        const limitMs = DEADLINE_MS + (member.pending.size + 1) * part.length * deadlineMs;
        const answer = this.#post(member, jobOf(part), limitMs).then((results) =>
          results?.length === part.length ? results.map(normalize) : runHere(part),
        );
        parts.push(answer);
        await answer;
      }
    };
    // Two loops per worker: while one part is processed, the next already waits at the worker, however busy the page
    // is.
    await Promise.all([...members, ...members].map(work));
    // Left over if the last worker has died.
    if (next < items.length) parts.push(runHere(items.slice(next)));
    return (await Promise.all(parts)).flat();
  }

  /** Unfinished work continues on the main thread. */
  end(): void {
    for (const member of this.#members) retireWorker(member);
  }

  /** The worker's results, or null when it has failed. */
  #post(member: PoolMember, job: object, limitMs: number): Promise<readonly unknown[] | null> {
    return new Promise((resolve) => {
      const id = this.#jobCount++;
      const deadline = setTimeout(() => retireWorker(member), limitMs);
      member.pending.set(id, { resolve, deadline });
      try {
        member.worker.postMessage({ ...job, id });
      } catch {
        retireWorker(member);
      }
    });
  }
}

/** A job before its id is assigned. */
type Job = CryptoWorkerJob extends infer Each ? (Each extends unknown ? Omit<Each, 'id'> : never) : never;

function settle(member: PoolMember, id: number, results: readonly unknown[] | null): void {
  const job = member.pending.get(id);
  if (!job) return;
  member.pending.delete(id);
  clearTimeout(job.deadline);
  job.resolve(results);
}

/** A hung or broken worker isn't restarted; the others take over. */
function retireWorker(member: PoolMember): void {
  member.dead = true;
  for (const id of member.pending.keys()) settle(member, id, null);
  member.worker.terminate();
}

let pool: CryptoWorkerPool | undefined;

/** The page's shared pool. It has no workers where the platform doesn't support them. */
function cryptoWorkerPool(): CryptoWorkerPool {
  pool ??= new CryptoWorkerPool(
    startWorkers(() => new Worker(new URL('./crypto.worker.ts', import.meta.url), { type: 'module', name: 'crypto' })),
  );
  return pool;
}

/** An empty list where the platform doesn't support workers. */
export function startWorkers(start: () => CryptoWorker, count = cryptoWorkerCount()): CryptoWorker[] {
  if (typeof Worker === 'undefined') return [];
  try {
    return Array.from({ length: count }, start);
  } catch {
    return [];
  }
}

/** Starts the workers before there is work for them. */
export const prepareCryptoWorkers = (): void => void cryptoWorkerPool();

export const workerVerifyBatch = (triples: readonly SignatureTriple[]): Promise<boolean[]> =>
  cryptoWorkerPool().verify(triples);

export const workerCheckKeys = (keys: readonly string[]): Promise<boolean[]> => cryptoWorkerPool().checkKeys(keys);

export const workerSignBatch = (jobs: readonly SigningJob[]): Promise<(string | null)[]> =>
  cryptoWorkerPool().sign(jobs);

export const workerPublicKeys = (secretKeys: readonly Uint8Array[]): Promise<(string | null)[]> =>
  cryptoWorkerPool().publicKeys(secretKeys);
