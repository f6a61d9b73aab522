// From the first step of a new account until it is signed in. Meanwhile "/" stays with the sign-up, other pages lie under
// it, and nothing else asks the person questions.
import { useSyncExternalStore } from 'react';
import type { Release } from '#src/core/contracts/release.ts';
import { Listeners } from '#src/core/listeners.ts';
import { useSignupProfilePending } from './signup-profile-pending.ts';

let inProgress = false;
const changes = new Listeners();

export function setSignupInProgress(next: boolean): void {
  if (next === inProgress) return;
  inProgress = next;
  changes.notify();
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

const subscribe = (listener: () => void): Release => changes.subscribe(listener);
