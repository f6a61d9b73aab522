import { sha256 } from '@noble/hashes/sha2.js';
import { bytesToHex, hexToBytes, utf8ToBytes } from '@noble/hashes/utils.js';
import { encrypt } from 'nostr-tools/nip44';
import { expect, test } from 'vitest';
import vectors from './nip44-vectors.json' with { type: 'json' };
import { decryptFromStream, encryptForStream } from './stream-cipher.ts';

const key = hexToBytes('7a'.repeat(32));

test.each(vectors.opens)('opens $plaintext', ({ conversation_key, payload, plaintext }) => {
  expect(decryptFromStream(hexToBytes(conversation_key), payload)).toBe(plaintext);
});

test.each(vectors.opens_long)('opens $repeat times "$pattern"', (vector) => {
  const { conversation_key, nonce, pattern, payload_sha256, repeat } = vector;
  const payload = encrypt(pattern.repeat(repeat), hexToBytes(conversation_key), hexToBytes(nonce));
  expect(bytesToHex(sha256(utf8ToBytes(payload)))).toBe(payload_sha256);
  expect(decryptFromStream(hexToBytes(conversation_key), payload)).toBe(pattern.repeat(repeat));
});

test.each(vectors.refuses)('refuses: $note', ({ conversation_key, payload }) => {
  expect(() => decryptFromStream(hexToBytes(conversation_key), payload)).toThrow();
});

test.each([
  ['white space', (payload: string) => `${payload.slice(0, 40)}\n\n\n\n${payload.slice(40)}`],
  ['missing padding', (payload: string) => payload.replace(/=+$/, '')],
  [
    'bits beyond the last byte',
    (payload: string) => payload.replace(/.=$/, (end) => `${String.fromCharCode(end.charCodeAt(0) + 1)}=`),
  ],
])('refuses %s in the payload', (_, change) => {
  const payload = encryptForStream(key, 'a message'.repeat(4));
  expect(decryptFromStream(key, payload)).toBe('a message'.repeat(4));
  expect(() => decryptFromStream(key, change(payload))).toThrow('invalid base64');
});

test('65,535 bytes are encrypted, one more is refused', () => {
  const longest = 'é'.repeat(32_767) + 'a';
  expect(decryptFromStream(key, encryptForStream(key, longest))).toBe(longest);
  expect(() => encryptForStream(key, `${longest}a`)).toThrow(expect.objectContaining({ code: 'oversize' }));
});
