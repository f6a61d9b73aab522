import { readFileSync } from 'node:fs';
import { hmac } from '@noble/hashes/hmac.js';
import { sha256 } from '@noble/hashes/sha2.js';
import { bytesToHex, utf8ToBytes } from '@noble/hashes/utils.js';
import { finalizeEvent, generateSecretKey, getPublicKey, serializeEvent } from 'nostr-tools/pure';
import { describe, expect, test } from 'vitest';
import { openSecp256k1 } from './secp256k1-module.ts';
import { curveLibraryEngine } from './signature-engine.ts';

const binary = readFileSync('src/core/relay/secp256k1/secp256k1.wasm');
const compiledEngine = await openSecp256k1(binary);

const secretKey = generateSecretKey();
const signed = finalizeEvent({ kind: 1, created_at: 1, tags: [], content: 'hello' }, secretKey);
const other = finalizeEvent({ kind: 1, created_at: 1, tags: [], content: 'hello' }, generateSecretKey());

// Test vector 1 of BIP-340.
const vector = {
  pubkey: 'dff1d77f2a671c5f36183726db2341be58feae1da2deced843240f7b502ba659',
  id: '243f6a8885a308d313198a2e03707344a4093822299f31d0082efa98ec4e6c89',
  sig: '6896bd60eeae296db48a229ff71dfe071bde413e6d43f917dc8dcf8c78de33418906d11ac976abccb20b091292bff4ea897efcb639ea871cfa95f6de339e4b0a',
};

describe.each([
  ['the curve library', curveLibraryEngine],
  ['the compiled module', compiledEngine],
])('%s', (_, engine) => {
  test.each([
    ['the published vector', vector, true],
    ['an upper-case signature', { ...vector, sig: vector.sig.toUpperCase() }, true],
    ['a newly signed event', signed, true],
    ["another author's signature", { ...signed, sig: other.sig }, false],
    ['another message', { ...vector, id: signed.id }, false],
    ['a public key that is no point of the curve', { ...signed, pubkey: 'f'.repeat(64) }, false],
    ['an empty signature', { ...signed, sig: '' }, false],
    ['a signature without hex digits', { ...signed, sig: 'é'.repeat(128) }, false],
  ])('verify accepts only valid signatures: %s', (_name, triple, valid) => expect(engine.verify(triple)).toBe(valid));

  test('sign returns a valid signature, and null for a malformed hash or secret key', () => {
    const sig = engine.sign({ hash: signed.id, sk: secretKey });
    expect(curveLibraryEngine.verify({ sig: sig ?? '', id: signed.id, pubkey: signed.pubkey })).toBe(true);
    expect(engine.sign({ hash: 'no hash', sk: secretKey })).toBeNull();
    expect(engine.sign({ hash: signed.id, sk: new Uint8Array(32) })).toBeNull();
    expect(engine.sign({ hash: signed.id, sk: new Uint8Array(5) })).toBeNull();
  });

  test('publicKey derives the public key, and returns null for an invalid secret key', () => {
    expect(engine.publicKey(secretKey)).toBe(signed.pubkey);
    expect(engine.publicKey(new Uint8Array(32))).toBeNull();
    expect(engine.publicKey(new Uint8Array(5))).toBeNull();
  });

  test('isPublicKey is true only for points of the curve', () => {
    const numbers = [signed.pubkey, vector.pubkey, 'f'.repeat(64), '0'.repeat(64), `${'0'.repeat(63)}5`];
    expect(numbers.map((hex) => engine.isPublicKey(hex))).toEqual([true, true, false, false, false]);
  });

  test.each([
    ['short', 'añ😀"\n'],
    ['a megabyte long', 'ab😀'.repeat(200_000)],
  ])('hashOf returns the event id for a text that is %s', (_name, content) => {
    const event = finalizeEvent({ kind: 1, created_at: 1, tags: [['t', 'x']], content }, secretKey);
    expect(engine.hashOf(serializeEvent(event))).toBe(event.id);
  });

  test('hashOf encodes characters whole at the end of each piece', () => {
    const text = `${'a'.repeat(0xffff)}😀`;
    expect(engine.hashOf(text)).toBe(bytesToHex(sha256(utf8ToBytes(text))));
  });
});

// Test case 2 of RFC 4231.
test.each([
  ['the curve library', curveLibraryEngine],
  ['the compiled module', compiledEngine],
])('%s computes correct HMACs, also for long messages and repeated keys', (_, engine) => {
  const key = utf8ToBytes('Jefe');
  const mac = '5bdcc146bf60754e6a042426089575c75a003f089d2739839dec58b964ec3843';
  const long = new Uint8Array(140_000).fill(7);
  for (const comesOnce of [false, false, true]) {
    expect(bytesToHex(engine.hmac(key, utf8ToBytes('what do ya want for nothing?'), comesOnce))).toBe(mac);
    expect(engine.hmac(key, long, comesOnce)).toEqual(hmac(sha256, key, long));
  }
});

test('the compiled module verifies correctly with more authors than its cache holds', () => {
  const triples = Array.from({ length: 300 }, () => {
    const sk = generateSecretKey();
    return { id: signed.id, sig: compiledEngine.sign({ hash: signed.id, sk }) ?? '', pubkey: getPublicKey(sk) };
  });
  for (const triple of [...triples, ...triples.slice(0, 50)]) {
    expect(compiledEngine.verify(triple)).toBe(true);
    expect(compiledEngine.verify({ ...triple, pubkey: signed.pubkey })).toBe(false);
  }
});
