// Operations on the secp256k1 curve other than signatures. Public keys are x coordinates, as in BIP-340.
import { schnorr } from '@noble/curves/secp256k1.js';
import { bytesToHex } from '@noble/hashes/utils.js';

/**
 * By default the package precomputes thousands of points before its first public key, which takes half a second on a
 * phone. The page computes few keys, and this table is a fifth of the size.
 */
export const prepareFewKeys = (): void => void schnorr.Point.BASE.precompute(5);

export const isSecretKey = (bytes: Uint8Array): boolean =>
  bytes.length === 32 && schnorr.Point.Fn.isValidNot0(BigInt(`0x${bytesToHex(bytes)}`));

/** 33 bytes; the first one distinguishes the two points with the same x coordinate. */
export function isCompressedPoint(bytes: Uint8Array): boolean {
  try {
    return bytes.length === 33 && Boolean(schnorr.Point.fromBytes(bytes));
  } catch {
    return false; // About half of all numbers aren't x coordinates on the curve.
  }
}

/**
 * The x coordinate that only the owners of these two keys can compute (ECDH). Throws when one of the keys is invalid.
 */
export function sharedSecret(secretKey: Uint8Array, pubkey: string): Uint8Array {
  const theirs = schnorr.Point.fromHex(`02${pubkey}`);
  return schnorr.utils.pointToBytes(theirs.multiply(schnorr.Point.Fn.fromBytes(secretKey)));
}

/** The square of a secret key, as another secret key. */
export function squareOf(secretKey: Uint8Array): Uint8Array {
  const { Fn } = schnorr.Point;
  return Fn.toBytes(Fn.sqr(Fn.fromBytes(secretKey)));
}
