import { sha256 } from '@noble/hashes/sha2.js';
import { bech32, bech32m, createBase58check } from '@scure/base';

const base58check = createBase58check(sha256);

/** No address is longer, and reading a long text as base 58 takes for ever. */
const MAX_LENGTH = 90;
/** Pay to public key hash, and to script hash. */
const BASE58_VERSIONS: readonly (number | undefined)[] = [0, 5];

/** Whether coins of the main network can be sent there. Silent payment addresses are no such address. */
export function isBitcoinAddress(text: string): boolean {
  if (text.length > MAX_LENGTH) return false;
  if (text.toLowerCase().startsWith('bc1')) {
    return isWitnessAddress(text, bech32, 0, [20, 32]) || isWitnessAddress(text, bech32m, 1, [32]);
  }
  try {
    const bytes = base58check.decode(text);
    return bytes.length === 21 && BASE58_VERSIONS.includes(bytes[0]);
  } catch {
    return false;
  }
}

/** BIP-173 for version 0, BIP-350 for version 1. */
function isWitnessAddress(text: string, codec: typeof bech32, version: number, lengths: readonly number[]): boolean {
  try {
    const { prefix, words } = codec.decode(text as `${string}1${string}`);
    return prefix === 'bc' && words[0] === version && lengths.includes(codec.fromWords(words.slice(1)).length);
  } catch {
    return false;
  }
}
