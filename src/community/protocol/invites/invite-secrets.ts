import { randomBytes } from '@noble/hashes/utils.js';
import { generateSecretKey, getPublicKey } from 'nostr-tools/pure';
import type { Hex64 } from '../types.ts';

export const INVITE_TOKEN_BYTES = 16;

/** Opens the bundle of one link, and stands in the link. */
export const newInviteToken = (): Uint8Array => randomBytes(INVITE_TOKEN_BYTES);

/** Signs the bundle of one link, and stays with whoever made the link. */
export function newLinkKeyPair(): { readonly sk: Uint8Array; readonly pk: Hex64 } {
  const sk = generateSecretKey();
  return { sk, pk: getPublicKey(sk) };
}
