import { readLocal } from '#src/core/local-storage.ts';
import {
  ACCEPTED_INVITE_KEY,
  ACTIVE_PUBKEY_KEY,
  CHUNK_RELOADED_BUILD_KEY,
  CHUNK_RELOADED_KEY,
  DRAFT_TAB_KEY,
  LAUNCH_LINK_TAKEN_KEY,
} from '#src/core/names/storage-keys.ts';

/** Entries that belong to the tab, whoever is signed in. */
const TAB_KEYS: readonly string[] = [
  ACCEPTED_INVITE_KEY,
  CHUNK_RELOADED_BUILD_KEY,
  CHUNK_RELOADED_KEY,
  DRAFT_TAB_KEY,
  LAUNCH_LINK_TAKEN_KEY,
];

/**
 * Removes what accounts other than the active one have left in session storage. Each tab has its own, so the tab that
 * wipes the device can't clear those of the others.
 */
export function cleanTab(): void {
  const account = readLocal(ACTIVE_PUBKEY_KEY);
  const isOfAccount = (key: string) => account !== null && key.endsWith(`:${account}`);
  try {
    for (const key of Object.keys(sessionStorage)) {
      if (!TAB_KEYS.includes(key) && !isOfAccount(key)) sessionStorage.removeItem(key);
    }
  } catch {
    // If storage is blocked, nothing was stored.
  }
}
