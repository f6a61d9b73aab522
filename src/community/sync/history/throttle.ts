import { steadyMs } from '#src/core/clock.ts';

export interface Throttle {
  /** Asks for the action, which then runs as soon as it may. */
  ring(): void;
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
  return {
    ring: () => void (timer ??= setTimeout(run, Math.max(0, lastMs + intervalMs - steadyMs()))),
    flush: () => {
      if (timer !== undefined) run();
    },
  };
}
