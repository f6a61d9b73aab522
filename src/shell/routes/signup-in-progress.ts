// From the first step of a new account until it is signed in. Meanwhile "/" stays with the sign-up, and nothing else
// asks the person questions.
import { useSyncExternalStore } from 'react';
import type { Release } from '#src/core/contracts/release.ts';

let inProgress = false;
const listeners = new Set<() => void>();

export function setSignupInProgress(next: boolean): void {
  if (next === inProgress) return;
  inProgress = next;
  for (const listener of listeners) listener();
}

export const useSignupInProgress = (): boolean =>
  useSyncExternalStore(
    subscribe,
    () => inProgress,
    () => false,
  );

function subscribe(listener: () => void): Release {
  listeners.add(listener);
  return () => void listeners.delete(listener);
}
