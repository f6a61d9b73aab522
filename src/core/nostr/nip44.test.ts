import { chacha20 } from '@noble/ciphers/chacha.js';
import { hmac } from '@noble/hashes/hmac.js';
import { sha256 } from '@noble/hashes/sha2.js';
import { bytesToHex, concatBytes, hexToBytes, utf8ToBytes } from '@noble/hashes/utils.js';
import { base64 } from '@scure/base';
import { expect, test } from 'vitest';
import vectors from './nip44-vectors.json' with { type: 'json' };
import { publicKeyOf } from '../relay/signature-engine.ts';
import { getConversationKey, ownConversationKey } from './conversation-key.ts';
import { decryptNip44, encryptNip44 } from './nip44.ts';

const key = hexToBytes('7a'.repeat(32));

test.each(vectors.opens)(
  'encryptNip44 and decryptNip44 match the vector for $plaintext',
  ({ conversation_key, nonce, payload, plaintext }) => {
    expect(encryptNip44(hexToBytes(conversation_key), plaintext, hexToBytes(nonce))).toBe(payload);
    expect(decryptNip44(hexToBytes(conversation_key), payload)).toBe(plaintext);
  },
);

test.each(vectors.opens_long)(
  'encryptNip44 and decryptNip44 match the vector for $repeat times "$pattern"',
  (vector) => {
    const { conversation_key, nonce, pattern, payload_sha256, repeat } = vector;
    const payload = encryptNip44(hexToBytes(conversation_key), pattern.repeat(repeat), hexToBytes(nonce));
    expect(bytesToHex(sha256(utf8ToBytes(payload)))).toBe(payload_sha256);
    expect(decryptNip44(hexToBytes(conversation_key), payload)).toBe(pattern.repeat(repeat));
  },
);

test.each(vectors.refuses)('decryptNip44 throws: $note', ({ conversation_key, payload }) => {
  expect(() => decryptNip44(hexToBytes(conversation_key), payload)).toThrow();
});

test.each(vectors.message_keys.keys)('decryptNip44 derives the message keys of nonce $nonce', (keys) => {
  const nonce = hexToBytes(keys.nonce);
  // Two bytes for the length, then the text, padded to 32 bytes.
  const padded = concatBytes(Uint8Array.of(0, 5), utf8ToBytes('hello'), new Uint8Array(27));
  const text = chacha20(hexToBytes(keys.chacha_key), hexToBytes(keys.chacha_nonce), padded);
  const mac = hmac(sha256, hexToBytes(keys.hmac_key), concatBytes(nonce, text));
  const payload = base64.encode(concatBytes(Uint8Array.of(2), nonce, text, mac));
  expect(decryptNip44(hexToBytes(vectors.message_keys.conversation_key), payload)).toBe('hello');
});

test('encryptNip44 pads texts to the lengths in the vectors', () => {
  const publishable = vectors.padded_lengths.filter(([length]) => length! <= 65_535);
  const paddedLength = (length: number) => base64.decode(encryptNip44(key, 'a'.repeat(length))).length - 67;
  expect(publishable.map(([length]) => [length, paddedLength(length!)])).toEqual(publishable);
});

test.each(vectors.refused_lengths)('encryptNip44 throws for %d bytes', (length) => {
  expect(() => encryptNip44(key, 'a'.repeat(length))).toThrow();
});

test('getConversationKey matches the vectors', () => {
  const keyOf = ({ sec1, pub2 }: { readonly sec1: string; readonly pub2: string }) =>
    bytesToHex(getConversationKey(hexToBytes(sec1), pub2));
  expect(vectors.conversation_keys.map(keyOf)).toEqual(
    vectors.conversation_keys.map(({ conversation_key }) => conversation_key),
  );
});

test('ownConversationKey equals getConversationKey with the account’s own public key', () => {
  const secretKeys = vectors.conversation_keys.map(({ sec1 }) => hexToBytes(sec1));
  expect(secretKeys.map(ownConversationKey)).toEqual(
    secretKeys.map((secretKey) => getConversationKey(secretKey, publicKeyOf(secretKey))),
  );
});

test.each(vectors.refused_conversation_keys)('getConversationKey throws: $note', ({ sec1, pub2 }) => {
  expect(() => getConversationKey(hexToBytes(sec1), pub2)).toThrow();
});

test.each([
  ['white space', (payload: string) => `${payload.slice(0, 40)}\n\n\n\n${payload.slice(40)}`],
  ['missing padding', (payload: string) => payload.replace(/=+$/, '')],
  [
    'extra bits after the last byte',
    (payload: string) => payload.replace(/.=$/, (end) => `${String.fromCharCode(end.charCodeAt(0) + 1)}=`),
  ],
])('decryptNip44 throws for a payload with %s', (_, change) => {
  const payload = encryptNip44(key, 'a message'.repeat(4));
  expect(decryptNip44(key, payload)).toBe('a message'.repeat(4));
  expect(() => decryptNip44(key, change(payload))).toThrow('invalid base64');
});

test('encryptNip44 accepts 65,535 bytes and throws for one more', () => {
  const longest = 'é'.repeat(32_767) + 'a';
  expect(decryptNip44(key, encryptNip44(key, longest))).toBe(longest);
  expect(() => encryptNip44(key, `${longest}a`)).toThrow('65536 bytes');
});
