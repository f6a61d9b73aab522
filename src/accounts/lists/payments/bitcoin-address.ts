import { sha256 } from '@noble/hashes/sha2.js';
import { hexToBytes } from '@noble/hashes/utils.js';
import { BECH32, BECH32M, readBech32, wordsToBytes } from '#src/core/nostr/bech32.ts';

/** No address is longer, and decoding a long base-58 text is very slow. */
const MAX_LENGTH = 90;
/** P2PKH and P2SH. */
const BASE58_VERSIONS: readonly (number | undefined)[] = [0, 5];
const BASE58_ALPHABET = '123456789ABCDEFGHJKLMNPQRSTUVWXYZabcdefghijkmnopqrstuvwxyz';
/** Version, hash and checksum. */
const BASE58_BYTES = 25;
const CHECKED_BYTES = 21;

/** Whether the text is a Bitcoin mainnet address. Silent payment addresses aren't included. */
export function isBitcoinAddress(text: string): boolean {
  if (text.length > MAX_LENGTH) return false;
  if (text.toLowerCase().startsWith('bc1')) {
    return isWitnessAddress(text, BECH32, 0, [20, 32]) || isWitnessAddress(text, BECH32M, 1, [32]);
  }
  const bytes = readBase58(text);
  if (!bytes || !BASE58_VERSIONS.includes(bytes[0])) return false;
  const sum = sha256(sha256(bytes.subarray(0, CHECKED_BYTES)));
  return bytes.subarray(CHECKED_BYTES).every((byte, at) => byte === sum[at]);
}

/** BIP-173 for version 0, BIP-350 for version 1. */
function isWitnessAddress(text: string, sum: number, version: number, lengths: readonly number[]): boolean {
  const { prefix, words = new Uint8Array() } = readBech32(text, sum) ?? {};
  const program = wordsToBytes(words.subarray(1));
  return prefix === 'bc' && words[0] === version && program !== undefined && lengths.includes(program.length);
}

/** `undefined` when the length isn't that of an address. */
function readBase58(text: string): Uint8Array | undefined {
  let value = 0n;
  for (const character of text) {
    const digit = BASE58_ALPHABET.indexOf(character);
    if (digit < 0) return undefined;
    value = value * 58n + BigInt(digit);
  }
  const hex = value.toString(16);
  const bytes = hexToBytes(hex.padStart(hex.length + (hex.length % 2), '0'));
  // Each leading "1" represents a zero byte.
  const zeros = value === 0n ? text.length : /^1*/.exec(text)![0].length;
  if (value === 0n || zeros + bytes.length !== BASE58_BYTES) return undefined;
  const padded = new Uint8Array(BASE58_BYTES);
  padded.set(bytes, zeros);
  return padded;
}
