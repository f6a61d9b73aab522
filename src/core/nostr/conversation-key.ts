import { hmac } from '@noble/hashes/hmac.js';
import { sha256 } from '@noble/hashes/sha2.js';
import { hexToBytes, utf8ToBytes } from '@noble/hashes/utils.js';
import { publicKeyOf } from '../relay/signature-engine.ts';
import { sharedSecret, squareOf } from './curve.ts';

const SALT = utf8ToBytes('nip44-v2');

/** The first step of HKDF (RFC 5869). The package's module for it would also add the second step to the first script. */
const extract = (secret: Uint8Array): Uint8Array => hmac(sha256, SALT, secret);

/**
 * The key for encryption between two accounts (NIP-44). Deriving it costs as much as a signature, so cache it for
 * repeated use. The encryption package has this function too, but would add a second signature scheme to the initial
 * script.
 */
export const getConversationKey = (secretKey: Uint8Array, pubkey: string): Uint8Array =>
  extract(sharedSecret(secretKey, pubkey));

/**
 * The key between an account and itself, which also encrypts the messages of a stream. The shared point is then a
 * multiple of the generator, and those take a fraction of the time of other multiplications.
 */
export const ownConversationKey = (secretKey: Uint8Array): Uint8Array =>
  extract(hexToBytes(publicKeyOf(squareOf(secretKey))));
