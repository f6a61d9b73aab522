// Whether a screen has been pushed aside, so that what it shows is not being read.
import { createContext, useSyncExternalStore } from 'react';
import type { Release } from '#src/core/contracts/release.ts';

/** True inside a pane that is pushed aside. */
export const PaneCoveredContext = createContext(false);

const covered = new Set<object>();
const listeners = new Set<() => void>();

export function setPaneCovered(token: object, isCovered: boolean): void {
  if (covered.has(token) === isCovered) return;
  if (isCovered) covered.add(token);
  else covered.delete(token);
  for (const listener of listeners) listener();
}

export const isAnyPaneCovered = (): boolean => covered.size > 0;
export const useAnyPaneCovered = (): boolean => useSyncExternalStore(subscribe, isAnyPaneCovered, () => false);

function subscribe(listener: () => void): Release {
  listeners.add(listener);
  return () => void listeners.delete(listener);
}
