import { useEffect, useRef } from 'react';

/** A signal for each run of something long. It fires with the next run, with `stop`, and when the component goes. */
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
