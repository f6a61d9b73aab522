// Stored settings by account, also for accounts that aren't active.
import type { Pubkey } from '../contracts/ids.ts';
import { readLocal, readLocalObject, writeLocal } from '../local-storage.ts';
import { accountScopedKey, APP_CONFIG_CLAIMED_BY_KEY, PUSH_PREFS_KEY } from '../names/storage-keys.ts';
import { getActivePubkey } from './active-account.ts';
import type { AppConfig, PushPrefs } from './app-config.ts';

/**
 * The first account on a device inherits the settings made while signed out; later accounts start with the defaults.
 */
export function claimLegacyAccountConfig(key: string, pubkey: Pubkey): void {
  const scopedKey = accountScopedKey(key, pubkey);
  if (readLocal(scopedKey) !== null) return;
  const claimedBy = readLocal(APP_CONFIG_CLAIMED_BY_KEY);
  if (claimedBy && claimedBy !== pubkey) return;
  const unscoped = readLocal(key);
  if (unscoped !== null && writeLocal(scopedKey, unscoped)) writeLocal(APP_CONFIG_CLAIMED_BY_KEY, pubkey);
}

/** Merges a patch into an account's stored settings. The next read validates them. */
export function mergeAccountConfig(key: string, pubkey: Pubkey, patch: Partial<AppConfig>): void {
  claimLegacyAccountConfig(key, pubkey);
  const scopedKey = accountScopedKey(key, pubkey);
  writeLocal(scopedKey, JSON.stringify({ ...readLocalObject(scopedKey), ...patch }));
}

/** Stores a copy of the push settings, so that notification code needn't load the whole record. */
export function savePushPrefs(prefs: PushPrefs, pubkey: Pubkey | null = getActivePubkey()): void {
  writeLocal(accountScopedKey(PUSH_PREFS_KEY, pubkey), JSON.stringify(prefs));
}
