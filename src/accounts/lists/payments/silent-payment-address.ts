// Silent payment addresses (BIP-352): every payment goes to a new address that only the recipient can find.
import { BECH32M, readBech32, wordsToBytes } from '#src/core/nostr/bech32.ts';
import { isCompressedPoint } from '#src/core/nostr/curve.ts';

export interface SilentPaymentAddress {
  readonly hrp: 'sp' | 'tsp';
  readonly network: 'mainnet' | 'testnet';
  readonly version: number;
  /** Both keys are compressed points. */
  readonly scanPubKey: Uint8Array;
  readonly spendPubKey: Uint8Array;
}

const MAX_LENGTH = 1_023;
const CHECKSUM_LENGTH = 6;
const KEY_BYTES = 33;
const KEYS_BYTES = 2 * KEY_BYTES;
const RESERVED_VERSION = 31;
const ALPHABET = /^[qpzry9x8gf2tvdw0s3jn54khce6mua7l]*$/;

/** Checks only how the text begins. */
export const isSilentPaymentAddressLike = (text: string): boolean => /^t?sp1/i.test(text);

/** Whether the text is a silent payment address for mainnet. */
export function isValidSilentPaymentAddress(text: string): boolean {
  try {
    return decodeSilentPaymentAddress(text).network === 'mainnet';
  } catch {
    return false;
  }
}

/** Throws an error that says what is wrong with the address. */
export function decodeSilentPaymentAddress(text: string): SilentPaymentAddress {
  const { hrp, words } = readWords(text);
  const [version = 0, ...payload] = words;
  check(version !== RESERVED_VERSION, 'address: reserved version 31.');
  const data = packWords(payload);
  const found = `(got ${data.length})`;
  if (version === 0) check(data.length === KEYS_BYTES, `v0: data part must be exactly 66 bytes ${found}.`);
  else check(data.length >= KEYS_BYTES, `v${version}: data part must be at least 66 bytes ${found}.`);
  const scanPubKey = data.slice(0, KEY_BYTES);
  const spendPubKey = data.slice(KEY_BYTES, KEYS_BYTES);
  check(isCompressedPoint(scanPubKey), 'address: scan key is not a valid compressed point.');
  check(isCompressedPoint(spendPubKey), 'address: spend key is not a valid compressed point.');
  return { hrp, network: hrp === 'sp' ? 'mainnet' : 'testnet', version, scanPubKey, spendPubKey };
}

function readWords(text: string): { readonly hrp: 'sp' | 'tsp'; readonly words: Uint8Array } {
  check(text !== '', 'address: empty string.');
  check(text.length <= MAX_LENGTH, 'address: too long.');
  const address = text.toLowerCase();
  check(text === address || text === text.toUpperCase(), 'address: mixed case.');
  const separator = address.lastIndexOf('1');
  check(separator > 0, 'address: missing separator.');
  const data = address.slice(separator + 1);
  check(data.length > CHECKSUM_LENGTH, 'address: data part too short.');
  const hrp = address.slice(0, separator);
  if (hrp !== 'sp' && hrp !== 'tsp') throw fault(`address: unknown HRP "${hrp}".`);
  check(ALPHABET.test(data), 'address: invalid character in data part.');
  const { words } = readBech32(address, BECH32M) ?? {};
  if (!words) throw fault('address: invalid checksum.');
  return { hrp, words };
}

/** Packs words of five bits into bytes and rejects padding. */
function packWords(words: readonly number[]): Uint8Array {
  const spareBits = (words.length * 5) % 8;
  check(spareBits < 5, 'address: non-canonical padding.');
  check(((words.at(-1) ?? 0) & ((1 << spareBits) - 1)) === 0, 'address: non-zero padding bits.');
  return wordsToBytes(Uint8Array.from(words)) ?? new Uint8Array();
}

function check(holds: boolean, what: string): asserts holds {
  if (!holds) throw fault(what);
}

const fault = (what: string): Error => new Error(`Silent payment ${what}`);
