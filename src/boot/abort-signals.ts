// Every network request has a time-out, and most can also be aborted in another way. Older web views don't support
// these signals.

export function completeAbortSignals(): void {
  if (!('timeout' in AbortSignal)) Object.assign(AbortSignal, { timeout: signalAfter });
  if (!('any' in AbortSignal)) Object.assign(AbortSignal, { any: signalOfAny });
}

export function signalAfter(ms: number): AbortSignal {
  const controller = new AbortController();
  setTimeout(() => controller.abort(new DOMException('signal timed out', 'TimeoutError')), ms);
  return controller.signal;
}

export function signalOfAny(signals: Iterable<AbortSignal>): AbortSignal {
  const inputs = [...signals];
  const controller = new AbortController();
  const aborted = inputs.find((signal) => signal.aborted);
  if (aborted) {
    controller.abort(aborted.reason);
    return controller.signal;
  }
  const follow = (event: Event) => {
    for (const signal of inputs) signal.removeEventListener('abort', follow);
    controller.abort((event.target as AbortSignal).reason);
  };
  for (const signal of inputs) signal.addEventListener('abort', follow);
  return controller.signal;
}
