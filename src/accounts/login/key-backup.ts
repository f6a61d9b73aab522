// Where a person's secret key can be saved is known to the onboarding; it says here how that is done.
import type { Release } from '#src/core/contracts/release.ts';

export type SecretKeySaveResult =
  /** `location` tells the person where. */
  | { readonly status: 'saved'; readonly location: string }
  | { readonly status: 'cancelled' }
  | { readonly status: 'failed' };

export interface KeyBackup {
  /** Never fails. */
  saveSecretKey(npub: string, nsec: string): Promise<SecretKeySaveResult>;
  /** Ends the reminders for a new account. */
  clearKeyBackupPending(pubkey: string): void;
}

const NONE: KeyBackup = { saveSecretKey: async () => ({ status: 'failed' }), clearKeyBackupPending: () => {} };

let current = NONE;

export const keyBackup = (): KeyBackup => current;

export function registerKeyBackup(backup: KeyBackup): Release {
  current = backup;
  return () => {
    if (current === backup) current = NONE;
  };
}
