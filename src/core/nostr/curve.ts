// What the program asks of the curve secp256k1 beside signatures. Public keys are those of BIP-340: an x coordinate.
import { schnorr } from '@noble/curves/secp256k1.js';
import { bytesToHex } from '@noble/hashes/utils.js';

/**
 * Before its first public key the package prepares thousands of points, which a phone takes half a second for. A page
 * computes few keys, and this table is a fifth as large.
 */
export const prepareFewKeys = (): void => void schnorr.Point.BASE.precompute(5);

export const isSecretKey = (bytes: Uint8Array): boolean =>
  bytes.length === 32 && schnorr.Point.Fn.isValidNot0(BigInt(`0x${bytesToHex(bytes)}`));

/** 33 bytes, the first of which tells the two points of an x coordinate apart. */
export function isCompressedPoint(bytes: Uint8Array): boolean {
  try {
    return bytes.length === 33 && Boolean(schnorr.Point.fromBytes(bytes));
  } catch {
    return false; // About every second number is no x coordinate of the curve.
  }
}

/** The x coordinate that only the two holders of these keys can compute. Fails when one of them is no key. */
export function sharedSecret(secretKey: Uint8Array, pubkey: string): Uint8Array {
  const theirs = schnorr.Point.fromHex(`02${pubkey}`);
  return schnorr.utils.pointToBytes(theirs.multiply(schnorr.Point.Fn.fromBytes(secretKey)));
}
