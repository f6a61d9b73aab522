import { sha256 } from '@noble/hashes/sha2.js';
import { bytesToHex, concatBytes, utf8ToBytes } from '@noble/hashes/utils.js';
import { isCompressedPoint } from '#src/core/nostr/curve.ts';

const DOMAIN = utf8ToBytes('Secp256k1_HashToCurve_Cashu_');

/** The point by which a mint identifies a secret (Cashu NUT-00), compressed, in hex. */
export function hashToCurve(secret: Uint8Array): string {
  const seed = sha256(concatBytes(DOMAIN, secret));
  for (let counter = 0; counter < 65_536; counter++) {
    const count = new Uint8Array(4);
    new DataView(count.buffer).setUint32(0, counter, true);
    const point = concatBytes(Uint8Array.of(2), sha256(concatBytes(seed, count)));
    if (isCompressedPoint(point)) return bytesToHex(point);
  }
  throw new Error('hash_to_curve: no valid point found');
}
