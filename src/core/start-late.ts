import type { Release } from './contracts/release.ts';

/** Starts something whose code is still on its way; the release holds also when it comes before the start. */
export function startLate(start: Promise<() => Release>): Release {
  let stop: Release | undefined;
  let isOver = false;
  start.then(
    (begin) => {
      if (!isOver) stop = begin();
    },
    () => {}, // The next start asks for it again.
  );
  return () => {
    isOver = true;
    stop?.();
  };
}
