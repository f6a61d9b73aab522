// A wait that ends once: with what it waits for, with a failure, after some time, or when nobody wants it any more.

export interface Wait {
  readonly withinMs: number;
  readonly timeout: () => Error;
  readonly signal: AbortSignal;
}

export interface Ending<Value> {
  readonly done: (value: Value) => void;
  readonly fail: (error: unknown) => void;
  /** Fires when the wait has ended, for listeners. */
  readonly over: AbortSignal;
}

/** `listen` is not called when the signal has fired already; `cancelled` answers for it. */
export function waitOnce<Value>(
  { withinMs, timeout, signal }: Wait,
  cancelled: (ending: Ending<Value>) => void,
  listen: (ending: Ending<Value>) => void,
): Promise<Value> {
  return new Promise((resolve, reject) => {
    const over = new AbortController();
    const timer = setTimeout(() => ending.fail(timeout()), withinMs);
    const end = () => {
      clearTimeout(timer);
      over.abort();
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
      over: over.signal,
    };
    if (signal.aborted) return cancelled(ending);
    signal.addEventListener('abort', () => cancelled(ending), { signal: over.signal });
    listen(ending);
  });
}
