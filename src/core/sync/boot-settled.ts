// The first content of the page comes before everything that can wait.
import { useSyncExternalStore } from 'react';
import type { Release } from '../contracts/release.ts';
import { Listeners } from '../listeners.ts';

const LATEST_MS = 5_000;

let settled = false;
const waiting = new Listeners();

/** The first content is on the screen. */
export function markBootSettled(): void {
  if (settled) return;
  settled = true;
  waiting.notify();
}

export const isBootSettled = (): boolean => settled;

/** Calls back once, at once when the page has settled already. */
export function onBootSettled(action: () => void): Release {
  if (settled) {
    action();
    return () => {};
  }
  return waiting.subscribe(action);
}

export const useBootSettled = (): boolean => useSyncExternalStore(onBootSettled, isBootSettled, () => false);

/** A page that never says that it has settled counts as settled after a while. */
export function limitBootTime(): Release {
  const timer = setTimeout(markBootSettled, LATEST_MS);
  return () => clearTimeout(timer);
}
