// After the first sign-in, the page is covered until it shows what it was opened for. Meanwhile nothing else may ask
// for the user's attention.
import { useEffect, useSyncExternalStore } from 'react';
import { Listeners } from '../listeners.ts';

let isCovered = false;
const changes = new Listeners();

export const useIsPageCovered = (): boolean =>
  useSyncExternalStore(
    (listener) => changes.subscribe(listener),
    () => isCovered,
  );

export const coverPage = (): void => change(true);
export const uncoverPage = (): void => change(false);

/** For pages: `isStanding` is true once the page only waits for the user. */
export function useUncoverPage(isStanding: boolean): void {
  useEffect(() => {
    if (isStanding) uncoverPage();
  }, [isStanding]);
}

function change(next: boolean): void {
  if (next === isCovered) return;
  isCovered = next;
  changes.notify();
}
