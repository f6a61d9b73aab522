// Marks new accounts whose profile isn't finished. Until it is, every page continues the sign-up.
import { useSyncExternalStore } from 'react';
import type { Release } from '#src/core/contracts/release.ts';
import { Listeners } from '#src/core/listeners.ts';
import { readLocal, watchOtherTabsLocal, writeLocal } from '#src/core/local-storage.ts';
import { accountScopedKey, SIGNUP_PROFILE_PENDING_KEY } from '#src/core/names/storage-keys.ts';

const changes = new Listeners();

export const isSignupProfilePending = (pubkey: string | undefined): boolean =>
  !!pubkey && readLocal(accountScopedKey(SIGNUP_PROFILE_PENDING_KEY, pubkey)) !== null;

export const markSignupProfilePending = (pubkey: string): void => setPending(pubkey, '1');
export const clearSignupProfilePending = (pubkey: string): void => setPending(pubkey, null);

/** Also follows other tabs. */
export const useSignupProfilePending = (pubkey: string | undefined): boolean =>
  useSyncExternalStore(
    subscribe,
    () => isSignupProfilePending(pubkey),
    () => false,
  );

function setPending(pubkey: string, value: string | null): void {
  writeLocal(accountScopedKey(SIGNUP_PROFILE_PENDING_KEY, pubkey), value);
  changes.notify();
}

function subscribe(listener: () => void): Release {
  const stopListening = changes.subscribe(listener);
  const stopWatching = watchOtherTabsLocal(SIGNUP_PROFILE_PENDING_KEY, listener);
  return () => {
    stopListening();
    stopWatching();
  };
}
