// A first sign-in covers the page until that shows what it was opened for. Meanwhile nothing else asks for attention.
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

/** For pages: `isStanding` once there is nothing left to wait for but the person. */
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
