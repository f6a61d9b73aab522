import { steadyMs } from '#src/core/clock.ts';

export interface Throttle {
  /** Requests the action, which runs as soon as the interval allows. */
  ring(): void;
  /** Like `ring`, but runs the action synchronously if the interval allows. */
  ringAtOnce(): void;
  /** Runs the action immediately if it was requested. */
  flush(): void;
}

/** Runs an action at most once per interval. */
export function throttled(intervalMs: number, action: () => void): Throttle {
  let timer: ReturnType<typeof setTimeout> | undefined;
  let lastMs = -Infinity;
  const run = () => {
    clearTimeout(timer);
    timer = undefined;
    lastMs = steadyMs();
    action();
  };
  const ring = () => void (timer ??= setTimeout(run, Math.max(0, lastMs + intervalMs - steadyMs())));
  return {
    ring,
    ringAtOnce: () => (timer === undefined && steadyMs() - lastMs >= intervalMs ? run() : ring()),
    flush: () => {
      if (timer !== undefined) run();
    },
  };
}
