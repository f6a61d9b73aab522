import { generateSecretKey, getPublicKey } from 'nostr-tools/pure';
import { clearKeyBackupPending, setKeyBackupPending } from '#src/accounts/login/key-backup-reminder.ts';
import { markNotificationSettingsReady } from '#src/accounts/settings/notification-settings-ready.ts';
import { mergeAccountConfig } from '#src/core/config/account-config.ts';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import { APP_CONFIG_STORAGE_KEY } from '#src/core/names/storage-keys.ts';
import { writeBech32 } from '#src/core/nostr/bech32.ts';
import { clearSignupProfilePending, markSignupProfilePending } from '#src/shell/routes/signup-profile-pending.ts';
import { markSignupLogin } from '../firstrun/fresh-login.ts';
import { logInWithSecretKey } from '../signin/log-in.ts';

export interface FreshKey {
  readonly nsec: string;
  readonly pubkey: Pubkey;
}

export function makeFreshKey(): FreshKey {
  const secretKey = generateSecretKey();
  return { nsec: writeBech32('nsec', secretKey), pubkey: getPublicKey(secretKey) as Pubkey };
}

/**
 * Logs in with a new account. Before that, it stores that the profile is missing and that the key exists only on this
 * device, so that any page can continue from there.
 */
export async function createAccount({ nsec, pubkey }: FreshKey, homeRelays: readonly string[]): Promise<void> {
  markSignupLogin(pubkey);
  markNotificationSettingsReady(pubkey); // There are no older ones that defaults could overwrite.
  setKeyBackupPending(pubkey);
  markSignupProfilePending(pubkey);
  mergeAccountConfig(APP_CONFIG_STORAGE_KEY, pubkey, { appRelays: homeRelays });
  try {
    await logInWithSecretKey(nsec);
  } catch (error) {
    clearKeyBackupPending(pubkey);
    clearSignupProfilePending(pubkey);
    throw error;
  }
}
