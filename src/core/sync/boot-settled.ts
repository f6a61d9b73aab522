// The page's first content has priority over everything that can wait.
import { useSyncExternalStore } from 'react';
import type { Release } from '../contracts/release.ts';
import { Listeners } from '../listeners.ts';

const LATEST_MS = 5_000;

let settled = false;
let limit: ReturnType<typeof setTimeout> | undefined;
const waiting = new Listeners();

/** Call it when the first content is on the screen. */
export function markBootSettled(): void {
  if (settled) return;
  settled = true;
  waiting.notify();
}

export const isBootSettled = (): boolean => settled;

/** Runs the action when the first content is on the screen, immediately if it already is. Repeated after a restart. */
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
  clearTimeout(limit);
  limit = setTimeout(markBootSettled, LATEST_MS);
  return () => clearTimeout(limit);
}

/** For a login: the page has settled without an account, but the first messages are still to come. */
export function restartBoot(): void {
  settled = false;
  limitBootTime();
}
