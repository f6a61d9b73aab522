// A promise that settles once: with a value, an error, a time-out or a cancellation.

export interface Wait {
  readonly withinMs: number;
  readonly timeout: () => Error;
  readonly signal: AbortSignal;
}

export interface Ending<Value> {
  readonly done: (value: Value) => void;
  readonly fail: (error: unknown) => void;
  /** Aborts when the promise has settled. For event listeners. */
  readonly settled: AbortSignal;
}

/** If the signal has already aborted, only `cancelled` is called and `listen` isn't. */
export function waitOnce<Value>(
  { withinMs, timeout, signal }: Wait,
  cancelled: (ending: Ending<Value>) => void,
  listen: (ending: Ending<Value>) => void,
): Promise<Value> {
  return new Promise((resolve, reject) => {
    const controller = new AbortController();
    const timer = setTimeout(() => ending.fail(timeout()), withinMs);
    const end = () => {
      clearTimeout(timer);
      controller.abort();
    };
    const ending: Ending<Value> = {
      done(value) {
        end();
        resolve(value);
      },
      fail(error) {
        end();
        reject(error);
      },
      settled: controller.signal,
    };
    if (signal.aborted) return cancelled(ending);
    signal.addEventListener('abort', () => cancelled(ending), { signal: controller.signal });
    listen(ending);
  });
}
