const ALPHABET = 'qpzry9x8gf2tvdw0s3jn54khce6mua7l';
const GENERATORS = [0x3b6a57b2, 0x26508e6d, 0x1ea119fa, 0x3d4233dd, 0x2a1462b3];
/** What the five bits that leave the checksum add to it. */
const FOLDS = Int32Array.from({ length: 32 }, (_, top) =>
  GENERATORS.reduce((fold, generator, bit) => ((top >> bit) & 1 ? fold ^ generator : fold), 0),
);
const VALUES = new Int8Array(128).fill(-1);
for (const [value, letter] of Array.from(ALPHABET).entries()) VALUES[letter.charCodeAt(0)] = value;
const CHECKSUM_LENGTH = 6;
const MAX_LENGTH = 5000;

/**
 * Reads Bech32 (BIP-173) with room for NIP-19's long ids. A message can name a thousand people and has to show in the
 * next frame; the library takes ten times as long, and longer still for what is no id.
 */
export function decodeBech32(text: string): { readonly prefix: string; readonly bytes: Uint8Array } | undefined {
  const lower = text.toLowerCase();
  const prefixLength = lower.lastIndexOf('1');
  const checksumStart = lower.length - CHECKSUM_LENGTH;
  if (prefixLength < 1 || prefixLength >= checksumStart || lower.length > MAX_LENGTH) return undefined;
  if (text !== lower && text !== text.toUpperCase()) return undefined;

  let checksum = 1;
  for (let at = 0; at < prefixLength; at++) checksum = addToChecksum(checksum, lower.charCodeAt(at) >> 5);
  checksum = addToChecksum(checksum, 0);
  for (let at = 0; at < prefixLength; at++) checksum = addToChecksum(checksum, lower.charCodeAt(at) & 31);

  const bytes = new Uint8Array(((checksumStart - prefixLength - 1) * 5) >> 3);
  let length = 0;
  let buffer = 0;
  let bits = 0;
  for (let at = prefixLength + 1; at < lower.length; at++) {
    const value = VALUES[lower.charCodeAt(at)] ?? -1;
    if (value < 0) return undefined;
    checksum = addToChecksum(checksum, value);
    if (at >= checksumStart) continue;
    buffer = ((buffer << 5) | value) & 0xfff;
    bits += 5;
    if (bits >= 8) {
      bits -= 8;
      bytes[length++] = buffer >> bits;
    }
  }
  const isPadded = bits < 5 && (buffer & ((1 << bits) - 1)) === 0;
  return checksum === 1 && isPadded ? { prefix: lower.slice(0, prefixLength), bytes } : undefined;
}

const addToChecksum = (checksum: number, value: number): number =>
  ((checksum & 0x1ffffff) << 5) ^ value ^ (FOLDS[checksum >>> 25] ?? 0);
