import { steadyMs } from '#src/core/clock.ts';

export interface Throttle {
  /** Asks for the action, which then runs as soon as it may. */
  ring(): void;
  /** The same, and if it may run now, it does so before this returns. */
  ringAtOnce(): void;
  /** Runs it at once if it was asked for. */
  flush(): void;
}

/** Runs an action at most every so many milliseconds. */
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
