// After the first sign-in, the page is covered until it shows what it was opened for. Meanwhile nothing else may ask
// for the user's attention, and services that can wait don't start.
import { useEffect, useSyncExternalStore } from 'react';
import { Listeners } from '../listeners.ts';

const LATEST_MS = 5_000;

let isCovered = false;
let timer: ReturnType<typeof setTimeout> | undefined;
const changes = new Listeners();

export const useIsPageCovered = (): boolean =>
  useSyncExternalStore(
    (listener) => changes.subscribe(listener),
    () => isCovered,
  );

export function coverPage(): void {
  clearTimeout(timer);
  change(true);
}
export const uncoverPage = (): void => change(false);

/** For pages: `isStanding` is true once the page only waits for the user. */
export function useUncoverPage(isStanding: boolean): void {
  useEffect(() => {
    if (isStanding) uncoverPage();
  }, [isStanding]);
}

/**
 * For steps on the way to a conversation, which uncovers the page when it is shown. If neither that nor a further step
 * follows, the page is uncovered after some seconds.
 */
export function useCoverPage(isUnderway: boolean): void {
  useEffect(() => {
    if (!isUnderway) return undefined;
    coverPage();
    return () => {
      clearTimeout(timer);
      timer = setTimeout(uncoverPage, LATEST_MS);
    };
  }, [isUnderway]);
}

function change(next: boolean): void {
  if (next === isCovered) return;
  isCovered = next;
  changes.notify();
}
