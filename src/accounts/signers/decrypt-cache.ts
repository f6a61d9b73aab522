// Texts that a signer has decrypted. If the key is outside the app, every decryption is a round trip that may need the
// user's approval. So each text is decrypted only once, also across reloads. Decrypted texts can contain keys and are
// stored sealed.
import { sha256 } from '@noble/hashes/sha2.js';
import { bytesToHex, utf8ToBytes } from '@noble/hashes/utils.js';
import { BoundedMap } from '#src/core/bounded-map.ts';
import type { KvStore } from '#src/core/contracts/store.ts';
import { DECRYPTED_PREFIX } from '#src/core/names/kv-prefixes.ts';
import { getLocalDb } from '#src/core/store/local-db.ts';
import { secretKv } from '#src/core/vault/secret-kv.ts';

export type DecryptMethod = 'nip04' | 'nip44';

/** Least recently used first. */
export const inMemory = new BoundedMap<string, string>(2_048);

export const storedTexts = (): KvStore => secretKv(getLocalDb().kv);

/** Includes the account, because all accounts share one cache. */
export const decryptCacheKey = (
  method: DecryptMethod,
  ownPubkey: string,
  peerPubkey: string,
  ciphertext: string,
): string => bytesToHex(sha256(utf8ToBytes([method, ownPubkey, peerPubkey, ciphertext].join('\0'))));

export async function readDecrypted(key: string): Promise<string | undefined> {
  const text = inMemory.get(key) ?? (await readStored(key));
  if (text !== undefined) inMemory.renew(key, text);
  return text;
}

/** Storing isn't awaited. If it fails, the text only has to be decrypted again. */
export function keepDecrypted(key: string, text: string): void {
  inMemory.renew(key, text);
  storedTexts()
    .set(DECRYPTED_PREFIX + key, text)
    .catch(() => {});
}

export const clearDecryptCacheMemory = (): void => inMemory.clear();

async function readStored(key: string): Promise<string | undefined> {
  const text = await storedTexts()
    .get(DECRYPTED_PREFIX + key)
    .catch(() => undefined);
  return typeof text === 'string' ? text : undefined;
}
