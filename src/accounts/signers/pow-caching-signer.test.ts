import { IDBFactory } from 'fake-indexeddb';
import { generateSecretKey, getPublicKey } from 'nostr-tools/pure';
import { beforeEach, expect, test, vi } from 'vitest';
import { SecretKeySigner } from './secret-key-signer.ts';

const alice = generateSecretKey();
const bob = new SecretKeySigner(generateSecretKey());
const alicePubkey = getPublicKey(alice);

/** The modules after a reload: nothing in memory, the same databases. */
async function reload() {
  vi.resetModules();
  const { PowCachingSigner } = await import('./pow-caching-signer.ts');
  const own = new SecretKeySigner(alice);
  const asked = vi.spyOn(own.nip44, 'decrypt');
  const cache = { ...(await import('./decrypt-cache.ts')), ...(await import('./purge-decrypt-cache.ts')) };
  return { signer: new PowCachingSigner(own, alicePubkey), asked, cache };
}

const encryptForAlice = (text: string) => bob.nip44.encrypt(alicePubkey, text);

beforeEach(() => vi.stubGlobal('indexedDB', new IDBFactory()));

test('the signer decrypts each ciphertext only once, also after a reload', async () => {
  const bobPubkey = await bob.getPublicKey();
  const ciphertext = await encryptForAlice('hello');
  const first = await reload();
  const decrypt = () => first.signer.nip44?.decrypt(bobPubkey, ciphertext);
  expect(await Promise.all([decrypt(), decrypt()])).toEqual(['hello', 'hello']);
  expect(await decrypt()).toBe('hello');
  expect(first.asked).toHaveBeenCalledOnce();

  const second = await reload();
  await vi.waitFor(async () => expect(await second.signer.isDecryptCached('nip44', bobPubkey, ciphertext)).toBe(true));
  expect(await second.signer.nip44?.decrypt(bobPubkey, ciphertext)).toBe('hello');
  expect(second.asked).not.toHaveBeenCalled();
});

test('a failed decryption is retried, and one with cache: false is not cached', async () => {
  const bobPubkey = await bob.getPublicKey();
  const ciphertext = await encryptForAlice('secret');
  const { signer, asked } = await reload();
  const decrypt = () => signer.nip44?.decrypt(bobPubkey, ciphertext, { cache: false });
  asked.mockRejectedValueOnce(new Error('refused'));
  await expect(decrypt()).rejects.toThrow('refused');
  expect(await decrypt()).toBe('secret');
  expect(await signer.isDecryptCached('nip44', bobPubkey, ciphertext)).toBe(false);
});

test('purging the decrypt cache removes a message with its seal, or all messages of an author', async () => {
  const { signer, cache } = await reload();
  const { getEventHash } = await import('nostr-tools/pure');
  const bobPubkey = await bob.getPublicKey();
  const open = async (text: string, author = bobPubkey) => {
    const ciphertext = await encryptForAlice(text);
    await signer.nip44?.decrypt(bobPubkey, ciphertext);
    return { ciphertext, author, isKept: () => signer.isDecryptCached('nip44', bobPubkey, ciphertext) };
  };
  const openMessage = async (content: string) => {
    const rumor = { kind: 14, content, tags: [], created_at: 1, pubkey: bobPubkey };
    const message = await open(JSON.stringify(rumor));
    const seal = await open(JSON.stringify({ kind: 13, pubkey: bobPubkey, content: message.ciphertext }));
    return {
      id: getEventHash(rumor),
      pubkey: bobPubkey,
      areKept: () => Promise.all([message.isKept(), seal.isKept()]),
    };
  };
  const deleted = await openMessage('one');
  const kept = await openMessage('two');
  const other = await open('plain words');
  // Strangers can send text that only looks like a message. It must not prevent the deletion of the others.
  await open(JSON.stringify({ kind: 14, content: '', tags: [1], created_at: 1, pubkey: bobPubkey }));

  await cache.purgeDecryptCacheForEvent(alicePubkey, deleted);
  cache.clearDecryptCacheMemory();
  expect(await deleted.areKept()).toEqual([false, false]);
  expect(await kept.areKept()).toEqual([true, true]);

  await cache.purgeDecryptCacheForAuthor(bobPubkey);
  expect(await kept.areKept()).toEqual([false, false]);
  expect(await other.isKept()).toBe(true);
});
