// The page's first content has priority over everything that can wait.
import { useSyncExternalStore } from 'react';
import type { Release } from '../contracts/release.ts';
import { Listeners } from '../listeners.ts';

const LATEST_MS = 5_000;

let settled = false;
const waiting = new Listeners();

/** Call it when the first content is on the screen. */
export function markBootSettled(): void {
  if (settled) return;
  settled = true;
  waiting.notify();
}

export const isBootSettled = (): boolean => settled;

/** Runs the action once, immediately if the first content is already there. */
export function onBootSettled(action: () => void): Release {
  if (settled) {
    action();
    return () => {};
  }
  return waiting.subscribe(action);
}

export const useBootSettled = (): boolean => useSyncExternalStore(onBootSettled, isBootSettled, () => false);

/** After some seconds, a page counts as settled even if it never reports that. */
export function limitBootTime(): Release {
  const timer = setTimeout(markBootSettled, LATEST_MS);
  return () => clearTimeout(timer);
}
