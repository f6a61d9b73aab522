import { useEffect, useRef } from 'react';

/**
 * Provides a signal for each run of a long task. It is aborted by the next run, by `stop`, and when the component is
 * unmounted.
 */
export function useRunSignal() {
  const run = useRef<AbortController>(null);
  const stop = () => run.current?.abort();
  useEffect(() => stop, []);
  const start = (): AbortSignal => {
    stop();
    run.current = new AbortController();
    return run.current.signal;
  };
  return { start, stop };
}
