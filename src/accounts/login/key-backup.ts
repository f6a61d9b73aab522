// Where a person's secret key can be saved is known to the onboarding; it says here how that is done.
import type { Release } from '#src/core/contracts/release.ts';

export type SecretKeySaveResult =
  /** `location` tells the person where. */
  | { readonly status: 'saved'; readonly location: string }
  | { readonly status: 'cancelled' }
  | { readonly status: 'failed' };

/** Never fails. */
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
