// Saves the user's secret key. The onboarding folder registers how that is done.
import type { Release } from '#src/core/contracts/release.ts';

export type SecretKeySaveResult =
  /** `location` tells the user where the key was saved. */
  | { readonly status: 'saved'; readonly location: string }
  | { readonly status: 'cancelled' }
  | { readonly status: 'failed' };

/** Never rejects. */
export type SaveSecretKey = (npub: string, nsec: string) => Promise<SecretKeySaveResult>;

const NOWHERE: SaveSecretKey = async () => ({ status: 'failed' });

let current = NOWHERE;

export const saveSecretKey: SaveSecretKey = (npub, nsec) => current(npub, nsec);

export function registerSecretKeySaver(save: SaveSecretKey): Release {
  current = save;
  return () => {
    if (current === save) current = NOWHERE;
  };
}
