// True from the first step of a sign-up until the new account is signed in. Meanwhile "/" shows the sign-up, other
// pages open beneath it, and no other prompts appear.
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

/** Also true while the account exists but its profile isn't finished. */
export function useIsSigningUp(pubkey: string | undefined): boolean {
  const isRunning = useSignupInProgress();
  return useSignupProfilePending(pubkey) || isRunning;
}

const subscribe = (listener: () => void): Release => changes.subscribe(listener);
