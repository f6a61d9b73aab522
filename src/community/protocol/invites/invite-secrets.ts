import { randomBytes } from '@noble/hashes/utils.js';
import { generateSecretKey, getPublicKey } from 'nostr-tools/pure';
import type { Hex64 } from '../types.ts';

export const INVITE_TOKEN_BYTES = 16;

/** Decrypts the bundle of one link. It is part of the link. */
export const newInviteToken = (): Uint8Array => randomBytes(INVITE_TOKEN_BYTES);

/** Signs the bundle of one link. Only the creator of the link has it. */
export function newLinkKeyPair(): { readonly sk: Uint8Array; readonly pk: Hex64 } {
  const sk = generateSecretKey();
  return { sk, pk: getPublicKey(sk) };
}
