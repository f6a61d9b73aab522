// A new account that has not finished its profile yet: until then "/" goes on with the sign-up.
import { useSyncExternalStore } from 'react';
import type { Release } from '#src/core/contracts/release.ts';
import { readLocal, writeLocal } from '#src/core/local-storage.ts';
import { accountScopedKey, SIGNUP_PROFILE_PENDING_KEY } from '#src/core/names/storage-keys.ts';

const listeners = new Set<() => void>();

export const isSignupProfilePending = (pubkey: string | undefined): boolean =>
  !!pubkey && readLocal(accountScopedKey(SIGNUP_PROFILE_PENDING_KEY, pubkey)) !== null;

export const markSignupProfilePending = (pubkey: string): void => setPending(pubkey, '1');
export const clearSignupProfilePending = (pubkey: string): void => setPending(pubkey, null);

export const useSignupProfilePending = (pubkey: string | undefined): boolean =>
  useSyncExternalStore(
    subscribe,
    () => isSignupProfilePending(pubkey),
    () => false,
  );

function setPending(pubkey: string, value: string | null): void {
  writeLocal(accountScopedKey(SIGNUP_PROFILE_PENDING_KEY, pubkey), value);
  for (const listener of listeners) listener();
}

function subscribe(listener: () => void): Release {
  listeners.add(listener);
  return () => void listeners.delete(listener);
}
