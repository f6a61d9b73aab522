import { getConversationKey } from '#src/core/nostr/conversation-key.ts';
import { BoundedMap } from '#src/core/bounded-map.ts';
import { BoundedSet } from '#src/core/bounded-set.ts';

/**
 * Caches an account's conversation keys (NIP-44), because each costs as much as a signature. A key is only cached from
 * its second use: otherwise the one-time keys of gift wraps would evict those of the account's contacts.
 */
export class ConversationKeys {
  /** Least recently used first. */
  readonly #keys = new BoundedMap<string, Uint8Array>(512);
  readonly #seenOnce = new BoundedSet<string>(2_048);

  get(secretKey: Uint8Array, peer: string): Uint8Array {
    const kept = this.#keys.get(peer);
    const key = kept ?? getConversationKey(secretKey, peer);
    if (kept || this.#seenOnce.delete(peer)) this.#keys.renew(peer, key);
    else this.#seenOnce.add(peer);
    return key;
  }
}
