// From the first step of a new account until it is signed in. Meanwhile "/" stays with the sign-up, other pages lie under
// it, and nothing else asks the person questions.
import { useSyncExternalStore } from 'react';
import type { Release } from '#src/core/contracts/release.ts';
import { useSignupProfilePending } from './signup-profile-pending.ts';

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

/** Also while the account is there and its profile is not. */
export function useIsSigningUp(pubkey: string | undefined): boolean {
  const isRunning = useSignupInProgress();
  return useSignupProfilePending(pubkey) || isRunning;
}

function subscribe(listener: () => void): Release {
  listeners.add(listener);
  return () => void listeners.delete(listener);
}
