const ALPHABET = 'qpzry9x8gf2tvdw0s3jn54khce6mua7l';
const GENERATORS = [0x3b6a57b2, 0x26508e6d, 0x1ea119fa, 0x3d4233dd, 0x2a1462b3];
/** Values XORed into the checksum, by the five bits that are shifted out of it. */
const FOLDS = Int32Array.from({ length: 32 }, (_, top) =>
  GENERATORS.reduce((fold, generator, bit) => ((top >> bit) & 1 ? fold ^ generator : fold), 0),
);
const VALUES = new Int8Array(128).fill(-1);
for (const [value, letter] of Array.from(ALPHABET).entries()) VALUES[letter.charCodeAt(0)] = value;
const CHECKSUM_LENGTH = 6;
/** Enough for NIP-19's long ids. */
const MAX_LENGTH = 5000;

/** The final checksum of a valid text: Bech32 (BIP-173) or Bech32m (BIP-350). */
export const BECH32 = 1;
export const BECH32M = 0x2bc830a3;

export interface Bech32Text {
  readonly prefix: string;
  /** Five bits each. */
  readonly words: Uint8Array;
}

/**
 * `undefined` when the text isn't valid Bech32. Optimised, also for invalid texts, because a message can mention a
 * thousand people and must appear in the next frame.
 */
export function readBech32(text: string, sum = BECH32, maxLength = MAX_LENGTH): Bech32Text | undefined {
  const lower = text.toLowerCase();
  const prefixLength = lower.lastIndexOf('1');
  const checksumStart = lower.length - CHECKSUM_LENGTH;
  if (prefixLength < 1 || prefixLength >= checksumStart || lower.length > maxLength) return undefined;
  if (text !== lower && text !== text.toUpperCase()) return undefined;

  let checksum = checksumOfPrefix(lower, prefixLength);
  const words = new Uint8Array(checksumStart - prefixLength - 1);
  for (let at = prefixLength + 1; at < lower.length; at++) {
    const value = VALUES[lower.charCodeAt(at)] ?? -1;
    if (value < 0) return undefined;
    checksum = addToChecksum(checksum, value);
    if (at < checksumStart) words[at - prefixLength - 1] = value;
  }
  return checksum === sum ? { prefix: lower.slice(0, prefixLength), words } : undefined;
}

export function writeBech32(prefix: string, bytes: Uint8Array): string {
  const words = regroup(bytes, 8, 5);
  let checksum = checksumOfPrefix(prefix, prefix.length);
  for (const word of words) checksum = addToChecksum(checksum, word);
  for (let i = 0; i < CHECKSUM_LENGTH; i++) checksum = addToChecksum(checksum, 0);
  checksum ^= BECH32;
  const sums = Array.from({ length: CHECKSUM_LENGTH }, (_, at) => (checksum >> (5 * (5 - at))) & 31);
  return `${prefix}1${[...words, ...sums].map((word) => ALPHABET[word]).join('')}`;
}

/** `undefined` when there are more padding bits than necessary, or when they aren't zero. */
export function wordsToBytes(words: Uint8Array): Uint8Array | undefined {
  const spareBits = (words.length * 5) % 8;
  const isPadded = spareBits < 5 && ((words.at(-1) ?? 0) & ((1 << spareBits) - 1)) === 0;
  return isPadded ? regroup(words, 5, 8).subarray(0, (words.length * 5) >> 3) : undefined;
}

/** Regroups the bits into groups of another size and pads the last one with zeros. */
function regroup(groups: Uint8Array, fromBits: number, toBits: number): Uint8Array {
  const result = new Uint8Array(Math.ceil((groups.length * fromBits) / toBits));
  let length = 0;
  let buffer = 0;
  let bits = 0;
  for (const group of groups) {
    buffer = ((buffer << fromBits) | group) & 0xffff;
    bits += fromBits;
    while (bits >= toBits) {
      bits -= toBits;
      result[length++] = (buffer >> bits) & ((1 << toBits) - 1);
    }
  }
  if (bits > 0) result[length] = (buffer << (toBits - bits)) & ((1 << toBits) - 1);
  return result;
}

function checksumOfPrefix(text: string, length: number): number {
  let checksum = 1;
  for (let at = 0; at < length; at++) checksum = addToChecksum(checksum, text.charCodeAt(at) >> 5);
  checksum = addToChecksum(checksum, 0);
  for (let at = 0; at < length; at++) checksum = addToChecksum(checksum, text.charCodeAt(at) & 31);
  return checksum;
}

const addToChecksum = (checksum: number, value: number): number =>
  ((checksum & 0x1ffffff) << 5) ^ value ^ (FOLDS[checksum >>> 25] ?? 0);
