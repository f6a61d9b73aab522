// Encryption between two keys (NIP-44, version 2).
import { chacha20 } from '@noble/ciphers/chacha.js';
import { equalBytes } from '@noble/ciphers/utils.js';
import { expand, extract } from '@noble/hashes/hkdf.js';
import { hmac } from '@noble/hashes/hmac.js';
import { sha256 } from '@noble/hashes/sha2.js';
import { concatBytes, randomBytes, utf8ToBytes } from '@noble/hashes/utils.js';
import { base64ToBytes, bytesToBase64 } from '../base64.ts';
import { sharedSecret } from './curve.ts';

// A payload is the version, the nonce, the encrypted text and its authentication code.
const VERSION = 2;
const TEXT_START = 33;
const MAC_BYTES = 32;
const MIN_PAYLOAD_BYTES = 99;
/** A length of this and more has two zeros in its usual place, and stands in the four bytes behind them. */
const LONG_TEXT_BYTES = 65_536;

/** The same for both sides, and for all that they write to each other. */
export const getConversationKey = (secretKey: Uint8Array, pubkey: string): Uint8Array =>
  extract(sha256, sharedSecret(secretKey, pubkey), utf8ToBytes('nip44-v2'));

export function encrypt(text: string, conversationKey: Uint8Array, nonce = randomBytes(32)): string {
  const keys = messageKeys(conversationKey, nonce);
  const sealed = chacha20(keys.cipher, keys.cipherNonce, pad(utf8ToBytes(text)));
  const mac = hmac(sha256, keys.mac, concatBytes(nonce, sealed));
  return bytesToBase64(concatBytes(Uint8Array.of(VERSION), nonce, sealed, mac));
}

/** Fails when the payload was not encrypted with this key. */
export function decrypt(payload: string, conversationKey: Uint8Array): string {
  const bytes = base64ToBytes(payload);
  if (bytes.length < MIN_PAYLOAD_BYTES || bytes[0] !== VERSION) throw new Error('unknown encryption version');
  const keys = messageKeys(conversationKey, bytes.subarray(1, TEXT_START));
  const mac = hmac(sha256, keys.mac, bytes.subarray(1, -MAC_BYTES));
  if (!equalBytes(mac, bytes.subarray(-MAC_BYTES))) throw new Error('invalid MAC');
  const padded = chacha20(keys.cipher, keys.cipherNonce, bytes.subarray(TEXT_START, -MAC_BYTES));
  return new TextDecoder().decode(unpad(padded));
}

function messageKeys(conversationKey: Uint8Array, nonce: Uint8Array) {
  const keys = expand(sha256, conversationKey, nonce, 76);
  return { cipher: keys.subarray(0, 32), cipherNonce: keys.subarray(32, 44), mac: keys.subarray(44) };
}

/** Rounds a text's length up, so that it tells little about the text. */
export function paddedLength(length: number): number {
  if (length <= 32) return 32;
  const nextPower = 2 ** (32 - Math.clz32(length - 1));
  const step = nextPower <= 256 ? 32 : nextPower / 8;
  return Math.ceil(length / step) * step;
}

function pad(text: Uint8Array): Uint8Array {
  const { length } = text;
  if (length === 0) throw new Error('an empty text can not be encrypted');
  const isLong = length >= LONG_TEXT_BYTES;
  const textStart = isLong ? 6 : 2;
  const padded = new Uint8Array(textStart + paddedLength(length));
  const view = new DataView(padded.buffer);
  if (isLong) view.setUint32(2, length);
  else view.setUint16(0, length);
  padded.set(text, textStart);
  return padded;
}

function unpad(padded: Uint8Array): Uint8Array {
  const view = new DataView(padded.buffer, padded.byteOffset, padded.length);
  const shortLength = view.getUint16(0);
  const length = shortLength || view.getUint32(2);
  const textStart = shortLength ? 2 : 6;
  const isRight = shortLength || length >= LONG_TEXT_BYTES;
  if (!isRight || padded.length !== textStart + paddedLength(length)) throw new Error('invalid padding');
  return padded.subarray(textStart, textStart + length);
}
