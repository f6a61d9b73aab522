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
  ['curve library', curveLibraryEngine],
  ['compiled module', compiledEngine],
])('%s', (_, engine) => {
  test.each([
    ['the published vector', vector, true],
    ['an upper-case signature', { ...vector, sig: vector.sig.toUpperCase() }, true],
    ['a fresh event', signed, true],
    ["another author's signature", { ...signed, sig: other.sig }, false],
    ['another message', { ...vector, id: signed.id }, false],
    ['a key that is no point', { ...signed, pubkey: 'f'.repeat(64) }, false],
    ['an empty signature', { ...signed, sig: '' }, false],
    ['digits that are none', { ...signed, sig: 'é'.repeat(128) }, false],
  ])('checks %s', (_name, triple, valid) => expect(engine.verify(triple)).toBe(valid));

  test('signs what any client accepts, and nothing with a malformed job', () => {
    const sig = engine.sign({ hash: signed.id, sk: secretKey });
    expect(curveLibraryEngine.verify({ sig: sig ?? '', id: signed.id, pubkey: signed.pubkey })).toBe(true);
    expect(engine.sign({ hash: 'no hash', sk: secretKey })).toBeNull();
    expect(engine.sign({ hash: signed.id, sk: new Uint8Array(32) })).toBeNull();
    expect(engine.sign({ hash: signed.id, sk: new Uint8Array(5) })).toBeNull();
  });

  test('finds the public key of a secret one', () => {
    expect(engine.publicKey(secretKey)).toBe(signed.pubkey);
    expect(engine.publicKey(new Uint8Array(32))).toBeNull();
    expect(engine.publicKey(new Uint8Array(5))).toBeNull();
  });

  test('tells public keys from other numbers', () => {
    const numbers = [signed.pubkey, vector.pubkey, 'f'.repeat(64), '0'.repeat(64), `${'0'.repeat(63)}5`];
    expect(numbers.map((hex) => engine.isPublicKey(hex))).toEqual([true, true, false, false, false]);
  });

  test.each([
    ['short', 'añ😀"\n'],
    ['a megabyte long', 'ab😀'.repeat(200_000)],
  ])('hashes a text that is %s', (_name, content) => {
    const event = finalizeEvent({ kind: 1, created_at: 1, tags: [['t', 'x']], content }, secretKey);
    expect(engine.hashOf(serializeEvent(event))).toBe(event.id);
  });
});

// Test case 2 of RFC 4231.
test.each([
  ['curve library', curveLibraryEngine],
  ['compiled module', compiledEngine],
])('%s authenticates messages, also long ones and again with the same key', (_, engine) => {
  const key = utf8ToBytes('Jefe');
  const mac = '5bdcc146bf60754e6a042426089575c75a003f089d2739839dec58b964ec3843';
  const long = new Uint8Array(140_000).fill(7);
  for (const comesOnce of [false, false, true]) {
    expect(bytesToHex(engine.hmac(key, utf8ToBytes('what do ya want for nothing?'), comesOnce))).toBe(mac);
    expect(engine.hmac(key, long, comesOnce)).toEqual(hmac(sha256, key, long));
  }
});

test('the compiled module tells authors apart after more of them than it remembers', () => {
  const triples = Array.from({ length: 300 }, () => {
    const sk = generateSecretKey();
    return { id: signed.id, sig: compiledEngine.sign({ hash: signed.id, sk }) ?? '', pubkey: getPublicKey(sk) };
  });
  for (const triple of [...triples, ...triples.slice(0, 50)]) {
    expect(compiledEngine.verify(triple)).toBe(true);
    expect(compiledEngine.verify({ ...triple, pubkey: signed.pubkey })).toBe(false);
  }
});
