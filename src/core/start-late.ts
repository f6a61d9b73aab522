import type { Release } from './contracts/release.ts';

/** Starts something whose code is still loading. A release before that prevents the start. */
export function startLate(start: Promise<() => Release>): Release {
  let stop: Release | undefined;
  let isReleased = false;
  start.then(
    (begin) => {
      if (!isReleased) stop = begin();
    },
    () => {}, // The next start loads it again.
  );
  return () => {
    isReleased = true;
    stop?.();
  };
}
