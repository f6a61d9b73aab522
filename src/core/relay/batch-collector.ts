import type { NostrEvent } from '../contracts/events.ts';

/** Answers many keys in one request. A key that is missing in the result has no events. */
export type AnswerBatch = (keys: readonly string[], signal?: AbortSignal) => Promise<ReadonlyMap<string, NostrEvent[]>>;

interface BatchRequest {
  readonly key: string;
  readonly signal: AbortSignal | undefined;
  readonly resolve: (events: NostrEvent[]) => void;
  readonly reject: (reason: unknown) => void;
}

/** Collects the lookups that rows make one by one at the same moment, and answers them in one batch. */
export class BatchCollector {
  readonly #answer: AnswerBatch;
  #waiting: BatchRequest[] = [];
  #running = 0;

  constructor(answer: AnswerBatch) {
    this.#answer = answer;
  }

  get isIdle(): boolean {
    return this.#waiting.length === 0 && this.#running === 0;
  }

  request(key: string, signal?: AbortSignal): Promise<NostrEvent[]> {
    return new Promise((resolve, reject) => {
      if (signal?.aborted) throw signal.reason;
      if (this.#waiting.length === 0) queueMicrotask(() => void this.#flush());
      this.#waiting.push({ key, signal, resolve, reject });
    });
  }

  async #flush(): Promise<void> {
    const requests = dropAbortedRequests(this.#waiting);
    this.#waiting = [];
    if (requests.length === 0) return;
    this.#running++;
    try {
      const keys = [...new Set(requests.map(({ key }) => key))];
      const events = await this.#answer(keys, batchAbortSignal(requests));
      for (const { key, resolve } of dropAbortedRequests(requests)) resolve(events.get(key) ?? []);
    } catch (error) {
      for (const { reject } of requests) reject(error);
    } finally {
      this.#running--;
    }
  }
}

function dropAbortedRequests(requests: readonly BatchRequest[]): BatchRequest[] {
  return requests.filter(({ signal, reject }) => {
    if (signal?.aborted) reject(signal.reason);
    return !signal?.aborted;
  });
}

/** Aborts the batch only when all of its callers have aborted. */
function batchAbortSignal(requests: readonly BatchRequest[]): AbortSignal | undefined {
  const signals = requests.flatMap(({ signal }) => signal ?? []);
  if (signals.length < requests.length) return undefined;
  const batch = new AbortController();
  const check = () => {
    if (signals.every(({ aborted }) => aborted)) batch.abort(signals[0]?.reason);
  };
  for (const signal of signals) signal.addEventListener('abort', check, { once: true });
  return batch.signal;
}
