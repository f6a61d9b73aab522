import { schnorr } from '@noble/curves/secp256k1.js';
import { isHex64, type Pubkey } from '#src/core/contracts/ids.ts';

/** Whether the text is a public key in the sense of BIP-340: 64 lowercase hex characters with a point on the curve. */
export function isXOnlyKey(text: unknown): text is Pubkey {
  if (!isHex64(text)) return false;
  try {
    schnorr.utils.lift_x(BigInt(`0x${text}`));
    return true;
  } catch {
    return false; // about half of all numbers belong to no point
  }
}
