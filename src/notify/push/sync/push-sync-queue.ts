import type { IsCurrent, PushSyncRequest, PushSyncResult } from './types.ts';

type Work = (request: PushSyncRequest, isCurrent: IsCurrent) => Promise<PushSyncResult>;

/** One request at a time reaches the backend. A newer one makes those before it stale, whether they run or wait. */
export class PushSyncQueue {
  readonly #work: Work;
  #generation = 0;
  #tail: Promise<unknown> = Promise.resolve();

  constructor(work: Work) {
    this.#work = work;
  }

  /** Nothing when something newer came before its turn. */
  run(request: PushSyncRequest): Promise<PushSyncResult | undefined> {
    const generation = ++this.#generation;
    const isCurrent = () => generation === this.#generation;
    return this.#chain(async () => (isCurrent() ? this.#work(request, isCurrent) : undefined));
  }

  /** Runs whatever comes after it. */
  runExclusive(request: PushSyncRequest): Promise<PushSyncResult> {
    this.invalidate();
    return this.#chain(() => this.#work(request, () => true));
  }

  invalidate(): void {
    this.#generation++;
  }

  #chain<Result>(step: () => Promise<Result>): Promise<Result> {
    const result = this.#tail.then(step);
    this.#tail = result.catch(() => {}); // Its caller hears of it.
    return result;
  }
}
