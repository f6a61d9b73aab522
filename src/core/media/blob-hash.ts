import { sha256 } from '@noble/hashes/sha2.js';
import { bytesToHex } from '@noble/hashes/utils.js';
import { sha256Hex } from './media-hash.ts';

/** Larger files are hashed in pieces, so that they are never in memory whole. */
const WHOLE_BYTES = 64 * 2 ** 20;

export async function sha256OfBlob(blob: Blob): Promise<string> {
  if (blob.size <= WHOLE_BYTES) return sha256Hex(await blob.arrayBuffer());
  const hash = sha256.create();
  for (let start = 0; start < blob.size; start += WHOLE_BYTES) {
    hash.update(new Uint8Array(await blob.slice(start, start + WHOLE_BYTES).arrayBuffer()));
  }
  return bytesToHex(hash.digest());
}
