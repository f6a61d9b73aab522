import {
  type BulkWork,
  type CryptoWorker,
  cryptoWorkerCount,
  CryptoWorkerPool,
  startWorkers,
} from './crypto-workers.ts';

const IDLE_MS = 30_000;

/** Thresholds as numbers of items, and the number of workers. */
interface WorthOfWorkers {
  /** Workers start when this many items have come, even in small batches. */
  readonly starting: number;
  /**
   * A batch of this size waits for workers that are still starting. Until they run, smaller batches are processed on
   * the main thread.
   */
  readonly waiting: number;
  /** How many workers share the work; by default as many as there are processor cores for them. */
  readonly count?: number;
}

/**
 * Workers for work that only occasionally comes in bulk. They start when that begins, and end after a time without
 * work.
 */
export class PassingWorkers {
  readonly #start: () => CryptoWorkerPool;
  readonly #worth: WorthOfWorkers;
  #pool: CryptoWorkerPool | undefined;
  #runs = 0;
  /** Items since the workers were last idle. History, for example, comes in many small pages. */
  #recent = 0;
  #ending: ReturnType<typeof setTimeout> | undefined;

  constructor(start: () => CryptoWorker, worth: WorthOfWorkers) {
    this.#start = () => new CryptoWorkerPool(startWorkers(start, worth.count));
    this.#worth = worth;
  }

  /** Starts the workers ahead of work that is on its way, because loading them takes a while. */
  prepare(): void {
    if (cryptoWorkerCount() === 1) return;
    this.#pool ??= this.#start();
    this.#endWhenIdle();
  }

  async run<Item, Result>(items: readonly Item[], work: BulkWork<Item, Result>): Promise<Result[]> {
    const { starting, waiting } = this.#worth;
    // A single worker saves no time; it only relieves the main thread.
    if (items.length < (cryptoWorkerCount() > 1 ? work.threshold : waiting)) return work.runHere(items);
    clearTimeout(this.#ending);
    this.#runs++;
    this.#recent += items.length;
    const running = this.#pool;
    if (this.#recent >= starting) this.#pool ??= this.#start();
    const pool = items.length < waiting ? running : this.#pool;
    try {
      return await (pool?.run(items, work) ?? work.runHere(items));
    } finally {
      this.#runs--;
      this.#endWhenIdle();
    }
  }

  #endWhenIdle(): void {
    clearTimeout(this.#ending);
    if (this.#runs === 0) this.#ending = setTimeout(() => this.end(), IDLE_MS);
  }

  /** Unfinished work continues on the main thread. */
  end(): void {
    this.#pool?.end();
    this.#pool = undefined;
    this.#recent = 0;
  }
}
