import { extract } from '@noble/hashes/hkdf.js';
import { sha256 } from '@noble/hashes/sha2.js';
import { utf8ToBytes } from '@noble/hashes/utils.js';
import { sharedSecret } from './curve.ts';

const SALT = utf8ToBytes('nip44-v2');

/**
 * What encrypts between two people (NIP-44). Costs as much as a signature, so whoever needs it again keeps it. The package
 * that encrypts has this too, but with a whole second kind of signatures that everybody would load first.
 */
export const getConversationKey = (secretKey: Uint8Array, pubkey: string): Uint8Array =>
  extract(sha256, sharedSecret(secretKey, pubkey), SALT);
