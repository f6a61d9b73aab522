import { getEventHash } from 'nostr-tools/pure';
import type { Rumor } from '#src/core/contracts/events.ts';
import { isHex64 } from '#src/core/contracts/ids.ts';
import { isTextList, parseJsonObject } from '#src/core/shapes.ts';
import { DECRYPTED_PREFIX } from '#src/core/names/kv-prefixes.ts';
import { SEAL_KIND } from '#src/core/nostr/kinds.ts';
import { inMemory, storedTexts, decryptCacheKey, type DecryptMethod } from './decrypt-cache.ts';

export const forgetDecryptCacheEntry = (
  ownPubkey: string,
  method: DecryptMethod,
  peerPubkey: string,
  ciphertext: string,
): Promise<void> => forget([decryptCacheKey(method, ownPubkey, peerPubkey, ciphertext)]);

/** Deletes the message with this id, and the seal that contained it. */
export async function purgeDecryptCacheForEvent(
  ownPubkey: string,
  event: { readonly id: string; readonly pubkey: string },
): Promise<void> {
  const texts = await allTexts();
  const doomed = new Set<string>();
  for (const [key, text] of texts) {
    const rumor = text.includes(event.pubkey) ? parseRumor(text) : undefined;
    if (rumor && getEventHash(rumor) === event.id) doomed.add(key);
  }
  if (doomed.size === 0) return;
  for (const [key, text] of texts) {
    const { kind, pubkey, content } = parseJsonObject(text) ?? {};
    if (kind !== SEAL_KIND || typeof pubkey !== 'string' || typeof content !== 'string') continue;
    if (doomed.has(decryptCacheKey('nip44', ownPubkey, pubkey, content))) doomed.add(key);
  }
  await forget(doomed);
}

/** Deletes everything written by this author. */
export async function purgeDecryptCacheForAuthor(pubkey: string): Promise<void> {
  const texts = await allTexts();
  const isTheirs = (text: string) => text.includes(pubkey) && parseJsonObject(text)?.pubkey === pubkey;
  await forget([...texts].flatMap(([key, text]) => (isTheirs(text) ? [key] : [])));
}

/** By cache key, from memory and storage. */
async function allTexts(): Promise<Map<string, string>> {
  const stored = await storedTexts()
    .list({ prefix: DECRYPTED_PREFIX })
    .catch(() => []);
  const texts = stored.flatMap(({ key, value }): [string, string][] =>
    typeof value === 'string' ? [[key.slice(DECRYPTED_PREFIX.length), value]] : [],
  );
  return new Map([...texts, ...inMemory]);
}

async function forget(keys: Iterable<string>): Promise<void> {
  const store = storedTexts();
  const deletions = Array.from(keys, (key) => {
    inMemory.delete(key);
    return store.delete(DECRYPTED_PREFIX + key);
  });
  await Promise.allSettled(deletions);
}

function parseRumor(text: string): Omit<Rumor, 'id'> | undefined {
  const { kind, content, tags, created_at, pubkey } = parseJsonObject(text) ?? {};
  const isRumor =
    typeof kind === 'number' &&
    typeof content === 'string' &&
    Array.isArray(tags) &&
    tags.every(isTextList) &&
    typeof created_at === 'number' &&
    isHex64(pubkey);
  return isRumor ? { kind, content, tags: tags as string[][], created_at, pubkey } : undefined;
}
