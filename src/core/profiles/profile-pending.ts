// Whether a user's profile may still arrive. Until then the UI shows placeholders for name and picture.
import { useSyncExternalStore } from 'react';
import { isHex64 } from '../contracts/ids.ts';
import type { Release } from '../contracts/release.ts';
import { ListenersByKey } from '../listeners.ts';

/** After this time a profile counts as missing. */
const LONGEST_WAIT_MS = 20_000;

const settled = new Set<string>();
const settling = new ListenersByKey<string>();
const waits = new Map<string, ReturnType<typeof setTimeout>>();

export const useProfilePending = (pubkey: string | undefined): boolean => useProfilesPending(pubkey ? [pubkey] : []);

/** True while any of these profiles may still arrive. */
export function useProfilesPending(pubkeys: readonly string[]): boolean {
  // A string, because the list is a new one on every render.
  const wanted = pubkeys.filter(isHex64).join(' ');
  const isPending = () => wanted !== '' && wanted.split(' ').some((pubkey) => !settled.has(pubkey));
  return useSyncExternalStore((listener) => waitForProfiles(wanted ? wanted.split(' ') : [], listener), isPending);
}

/** Call it when the profile was loaded or couldn't be found. */
export function markProfileSettled(pubkey: string): void {
  // Delayed, because the caller is about to pass the profile on, and the name should be there when the placeholder
  // disappears.
  if (!settled.has(pubkey)) setTimeout(() => settle(pubkey), 0);
}

export function resetProfilesPending(): void {
  settled.clear();
  for (const timer of waits.values()) clearTimeout(timer);
  waits.clear();
  for (const pubkey of settling.keys) {
    limitWait(pubkey);
    settling.notify(pubkey);
  }
}

function waitForProfiles(pubkeys: readonly string[], listener: () => void): Release {
  const releases = pubkeys.map((pubkey) => {
    limitWait(pubkey);
    return settling.subscribe(pubkey, listener);
  });
  return () => releases.forEach((release) => release());
}

/** The time counts from the first component that waits. */
function limitWait(pubkey: string): void {
  if (settled.has(pubkey) || waits.has(pubkey)) return;
  waits.set(
    pubkey,
    setTimeout(() => settle(pubkey), LONGEST_WAIT_MS),
  );
}

function settle(pubkey: string): void {
  if (settled.has(pubkey)) return;
  settled.add(pubkey);
  clearTimeout(waits.get(pubkey));
  waits.delete(pubkey);
  settling.notify(pubkey);
}
