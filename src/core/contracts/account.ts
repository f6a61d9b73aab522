import type { Pubkey } from './ids.ts';
import type { Signer } from './signer.ts';

/** Where an account's key is kept. */
export type LoginMethod = 'nsec' | 'extension' | 'bunker' | 'x-android-signer';

export interface SignedInUser {
  readonly method: LoginMethod;
  readonly pubkey: Pubkey;
  readonly signer: Signer;
}

export interface CurrentUser {
  /** Absent when signed out. */
  readonly user?: SignedInUser;
  /** All accounts of the device, the active one first. */
  readonly users: readonly SignedInUser[];
}
