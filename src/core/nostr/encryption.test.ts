import { bytesToHex, hexToBytes } from '@noble/hashes/utils.js';
import * as otherNip04 from 'nostr-tools/nip04';
import { generateSecretKey, getPublicKey } from 'nostr-tools/pure';
import { expect, test } from 'vitest';
import { isCompressedPoint, isSecretKey } from './curve.ts';
import * as nip04 from './nip04.ts';

const [alice, bob] = [generateSecretKey(), generateSecretKey()];

test('nip04 and another library decrypt each other’s payloads, and a malformed payload is rejected', async () => {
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
])('isSecretKey(%s) is %s', (hex, isKey) => expect(isSecretKey(hexToBytes(hex))).toBe(isKey));

test.each([
  [`02${getPublicKey(alice)}`, true],
  [`03${getPublicKey(alice)}`, true],
  [`04${getPublicKey(alice)}`, false],
  [getPublicKey(alice), false],
  [`02${'f'.repeat(64)}`, false],
])('isCompressedPoint(%s) is %s', (hex, isPoint) => expect(isCompressedPoint(hexToBytes(hex))).toBe(isPoint));
