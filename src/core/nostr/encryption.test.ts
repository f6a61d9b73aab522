import { bytesToHex, hexToBytes } from '@noble/hashes/utils.js';
import * as otherNip04 from 'nostr-tools/nip04';
import * as otherNip44 from 'nostr-tools/nip44';
import { generateSecretKey, getPublicKey } from 'nostr-tools/pure';
import { expect, test } from 'vitest';
import { isCompressedPoint, isSecretKey } from './curve.ts';
import * as nip04 from './nip04.ts';
import vectors from './nip44-vectors.json' with { type: 'json' };
import * as nip44 from './nip44.ts';

const [alice, bob] = [generateSecretKey(), generateSecretKey()];
const key = nip44.getConversationKey(alice, getPublicKey(bob));

test('two people share the published conversation key', () => {
  const secret = hexToBytes('315e59ff51cb9209768cf7da80791ddcaae56ac9775eb25b6dee1234bc5d2268');
  const pubkey = 'c2f9d9948dc8c7c38321e4b85c8558872eafa0641cd269db76848a6073e69133';
  expect(bytesToHex(nip44.getConversationKey(secret, pubkey))).toBe(
    '3dfef0ce2a4d80a25e7a328accf73448ef67096f65f79588e358d9a0eb9013f1',
  );
  expect(nip44.getConversationKey(bob, getPublicKey(alice))).toEqual(key);
  for (const none of ['f'.repeat(64), 'ab', '']) expect(() => nip44.getConversationKey(alice, none)).toThrow();
});

test.each(vectors.opens)('NIP-44 opens $plaintext', ({ conversation_key, payload, plaintext }) => {
  expect(nip44.decrypt(payload, hexToBytes(conversation_key))).toBe(plaintext);
});

test.each(vectors.refuses)('NIP-44 refuses: $note', ({ conversation_key, payload }) => {
  expect(() => nip44.decrypt(payload, hexToBytes(conversation_key))).toThrow();
});

test.each([1, 32, 33, 256, 257, 65_535, 65_536, 200_000])('other programs read %i bytes as we do', (length) => {
  const text = 'x'.repeat(length);
  const nonce = new Uint8Array(32).fill(7);
  const payload = nip44.encrypt(text, key, nonce);
  expect(payload).toBe(otherNip44.encrypt(text, key, nonce));
  expect(nip44.decrypt(payload, key)).toBe(text);
});

test('NIP-04 goes both ways, and only between the two', async () => {
  const text = 'añ😀'.repeat(20);
  const sent = await nip04.encrypt(alice, getPublicKey(bob), text);
  expect(otherNip04.decrypt(bob, getPublicKey(alice), sent)).toBe(text);
  expect(await nip04.decrypt(bob, getPublicKey(alice), otherNip04.encrypt(alice, getPublicKey(bob), text))).toBe(text);
  await expect(nip04.decrypt(bob, getPublicKey(alice), 'no payload')).rejects.toThrow();
});

const ORDER = 'fffffffffffffffffffffffffffffffebaaedce6af48a03bbfd25e8cd0364141';
test.each([
  [bytesToHex(alice), true],
  ['00'.repeat(32), false],
  [ORDER, false],
  [`${ORDER.slice(0, -1)}0`, true],
  ['01'.repeat(31), false],
])('%s is a secret key: %s', (hex, isKey) => expect(isSecretKey(hexToBytes(hex))).toBe(isKey));

test.each([
  [`02${getPublicKey(alice)}`, true],
  [`03${getPublicKey(alice)}`, true],
  [`04${getPublicKey(alice)}`, false],
  [getPublicKey(alice), false],
  [`02${'f'.repeat(64)}`, false],
])('%s is a point: %s', (hex, isPoint) => expect(isCompressedPoint(hexToBytes(hex))).toBe(isPoint));
