// NIP-44 version 2, optimised for many texts under few keys, as in communities. The HMAC state of a conversation key is
// cached, and the cipher works in place on the payload's bytes.
import { chacha20 } from '@noble/ciphers/chacha.js';
import { equalBytes } from '@noble/ciphers/utils.js';
import { randomBytes } from '@noble/hashes/utils.js';
import { bytesToBase64 } from '../base64.ts';
import { signatureEngine } from '../relay/signature-engine.ts';

/** As UTF-8. */
export const MAX_TEXT_BYTES = 65_535;

export function encryptNip44(convKey: Uint8Array, plaintext: string, nonce = randomBytes(32)): string {
  const text = new TextEncoder().encode(plaintext);
  if (text.length === 0 || text.length > MAX_TEXT_BYTES) throw new Error(`${text.length} bytes can not be encrypted`);
  const keys = messageKeys(convKey, nonce);
  const textEnd = TEXT_START + 2 + paddedLength(text.length);
  const bytes = workplace.subarray(0, textEnd + MAC_BYTES).fill(0);
  bytes[0] = VERSION;
  bytes.set(nonce, NONCE_START);
  bytes.set([text.length >> 8, text.length & 0xff], TEXT_START);
  bytes.set(text, TEXT_START + 2);
  applyCipher(keys, bytes.subarray(TEXT_START, textEnd));
  bytes.set(macOf(keys, bytes.subarray(NONCE_START, textEnd)), textEnd);
  return bytesToBase64(bytes);
}

/** The length in characters of the payload for a text with this many bytes. */
export const payloadLength = (textBytes: number): number =>
  Math.ceil((TEXT_START + 2 + paddedLength(textBytes) + MAC_BYTES) / 3) * 4;

// A payload consists of the version, the nonce, the encrypted text and its authentication code.
const VERSION = 2;
const NONCE_START = 1;
const TEXT_START = 33;
const MAC_BYTES = 32;
const MESSAGE_KEY_BYTES = 76;
const MIN_PAYLOAD_LENGTH = 132;
const MAX_PAYLOAD_LENGTH = 87_472;
const MAX_PAYLOAD_BYTES = (MAX_PAYLOAD_LENGTH / 4) * 3;

const utf8 = new TextDecoder();
/**
 * A buffer reused for every payload, which saves a tenth of the time. The offset of three bytes aligns the encrypted
 * text to a word boundary, where the cipher is fastest.
 */
const workplace = new Uint8Array(new ArrayBuffer(MAX_PAYLOAD_BYTES + 3), 3);
const derivedKeys = new Uint8Array(96);
const keyInput = new Uint8Array(65); // the previous block, the nonce, the block's number

/** Throws when the payload wasn't encrypted with this key. */
export function decryptNip44(convKey: Uint8Array, payload: string): string {
  const bytes = readPayload(payload);
  return openPayload(bytes, messageKeys(convKey, bytes.subarray(NONCE_START, TEXT_START)));
}

/** The keys that decrypt only this payload, for someone without the conversation key. */
export const payloadKeys = (convKey: Uint8Array, payload: string): Uint8Array =>
  messageKeys(convKey, readPayload(payload).subarray(NONCE_START, TEXT_START)).slice(0, MESSAGE_KEY_BYTES);

/** Decrypts the payload to which these keys belong; throws for any other. */
export const decryptWithPayloadKeys = (keys: Uint8Array, payload: string): string =>
  openPayload(readPayload(payload), keys);

function readPayload(payload: string): Uint8Array {
  if (payload.startsWith('#')) throw new Error('unknown encryption version');
  if (payload.length < MIN_PAYLOAD_LENGTH || payload.length > MAX_PAYLOAD_LENGTH) {
    throw new Error(`invalid payload length: ${payload.length}`);
  }
  const bytes = decodePayload(payload);
  if (bytes[0] !== VERSION) throw new Error(`unknown encryption version ${bytes[0]}`);
  return bytes;
}

function openPayload(bytes: Uint8Array, keys: Uint8Array): string {
  if (!equalBytes(macOf(keys, bytes.subarray(NONCE_START, -MAC_BYTES)), bytes.subarray(-MAC_BYTES))) {
    throw new Error('invalid MAC');
  }
  const padded = bytes.subarray(TEXT_START, -MAC_BYTES);
  applyCipher(keys, padded);
  return utf8.decode(unpad(padded));
}

const applyCipher = (keys: Uint8Array, text: Uint8Array): void =>
  void chacha20(keys.subarray(0, 32), keys.subarray(32, 44), text, text);

const macOf = (keys: Uint8Array, authenticated: Uint8Array): Uint8Array =>
  signatureEngine().hmac(keys.subarray(44, MESSAGE_KEY_BYTES), authenticated, true);

/** HKDF-Expand of the conversation key: 32 bytes for the cipher, 12 for its nonce, 32 for the authentication code. */
function messageKeys(convKey: Uint8Array, nonce: Uint8Array): Uint8Array {
  const engine = signatureEngine();
  keyInput.set(nonce, 32);
  for (let block = 0; block < 3; block++) {
    keyInput[64] = block + 1;
    const output = engine.hmac(convKey, block === 0 ? keyInput.subarray(32) : keyInput);
    derivedKeys.set(output, block * 32);
    keyInput.set(output);
  }
  return derivedKeys;
}

function unpad(padded: Uint8Array): Uint8Array {
  const length = (padded[0]! << 8) | padded[1]!;
  if (length === 0 || padded.length !== 2 + paddedLength(length)) throw new Error('invalid padding');
  return padded.subarray(2, 2 + length);
}

/** Pads texts to hide their exact length, in steps of an eighth of the next power of two. */
function paddedLength(length: number): number {
  const step = Math.max(32, 2 ** (Math.floor(Math.log2(Math.max(1, length - 1))) - 2));
  return Math.ceil(length / step) * step;
}

/** Newer platforms have a native Base64 decoder that is ten times faster. */
type Base64Target = Uint8Array & {
  setFromBase64?(text: string, options: { readonly lastChunkHandling: 'strict' }): { readonly written: number };
};

/** Accepts only the canonical encoding of the bytes, so that all members accept the same wraps. */
function decodePayload(payload: string): Uint8Array {
  const padding = payload.endsWith('==') ? 2 : payload.endsWith('=') ? 1 : 0;
  const length = (payload.length / 4) * 3 - padding;
  if (!Number.isInteger(length)) throw new Error('invalid base64');
  const bytes: Base64Target = workplace.subarray(0, length);
  // Both decoders skip white space, which shows as fewer bytes than expected.
  if (bytes.setFromBase64) {
    const { written } = bytes.setFromBase64(payload, { lastChunkHandling: 'strict' });
    if (written !== length) throw new Error('invalid base64');
    return bytes;
  }
  const binary = atob(payload);
  // The last character can contain unused bits.
  const isExact = binary.length === length && payload.endsWith(btoa(binary.slice(-(length % 3 || 3))));
  if (!isExact) throw new Error('invalid base64');
  for (let i = 0; i < length; i++) bytes[i] = binary.charCodeAt(i);
  return bytes;
}
