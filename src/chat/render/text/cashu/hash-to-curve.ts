import { secp256k1 } from '@noble/curves/secp256k1.js';
import { sha256 } from '@noble/hashes/sha2.js';
import { bytesToHex, concatBytes, utf8ToBytes } from '@noble/hashes/utils.js';

const DOMAIN = utf8ToBytes('Secp256k1_HashToCurve_Cashu_');

/** The point by which a mint knows a secret (Cashu NUT-00), compressed, in hex. */
export function hashToCurve(secret: Uint8Array): string {
  const seed = sha256(concatBytes(DOMAIN, secret));
  for (let counter = 0; counter < 65_536; counter++) {
    const count = new Uint8Array(4);
    new DataView(count.buffer).setUint32(0, counter, true);
    const point = `02${bytesToHex(sha256(concatBytes(seed, count)))}`;
    if (isPoint(point)) return point;
  }
  throw new Error('hash_to_curve: no valid point found');
}

function isPoint(compressed: string): boolean {
  try {
    secp256k1.Point.fromHex(compressed);
    return true;
  } catch {
    return false; // About every second number is no x coordinate of the curve.
  }
}
