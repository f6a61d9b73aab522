import type { IsCurrent, PushSyncRequest, PushSyncResult } from './types.ts';

type Work = (request: PushSyncRequest, isCurrent: IsCurrent) => Promise<PushSyncResult>;

/**
 * Sends one request at a time to the backend. A newer request invalidates all earlier ones, whether they are running or
 * waiting.
 */
export class PushSyncQueue {
  readonly #work: Work;
  #generation = 0;
  #tail: Promise<unknown> = Promise.resolve();

  constructor(work: Work) {
    this.#work = work;
  }

  /** Resolves to `undefined` when a newer request came before its turn. */
  run(request: PushSyncRequest): Promise<PushSyncResult | undefined> {
    const generation = ++this.#generation;
    const isCurrent = () => generation === this.#generation;
    return this.#chain(async () => (isCurrent() ? this.#work(request, isCurrent) : undefined));
  }

  /** Runs in any case, even if newer requests follow. */
  runExclusive(request: PushSyncRequest): Promise<PushSyncResult> {
    this.invalidate();
    return this.#chain(() => this.#work(request, () => true));
  }

  invalidate(): void {
    this.#generation++;
  }

  #chain<Result>(step: () => Promise<Result>): Promise<Result> {
    const result = this.#tail.then(step);
    this.#tail = result.catch(() => {}); // The caller gets the error.
    return result;
  }
}
