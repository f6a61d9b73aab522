import { getConversationKey } from 'nostr-tools/nip44';

const MAX_KEYS = 512;
const MAX_SEEN_ONCE = 2_048;

/**
 * The keys that an account shares with others (NIP-44); each costs as much as a signature. A key is kept from its
 * second use on: the one-time authors of gift wraps would otherwise push out the people one talks to.
 */
export class ConversationKeys {
  /** Least recently used first. */
  readonly #keys = new Map<string, Uint8Array>();
  /** Oldest first. */
  readonly #seenOnce = new Set<string>();

  get(secretKey: Uint8Array, peer: string): Uint8Array {
    const kept = this.#keys.get(peer);
    if (kept) {
      this.#keys.delete(peer);
      this.#keys.set(peer, kept);
      return kept;
    }
    const key = getConversationKey(secretKey, peer);
    if (this.#seenOnce.delete(peer)) {
      this.#keys.set(peer, key);
      if (this.#keys.size > MAX_KEYS) dropFirst(this.#keys);
    } else {
      this.#seenOnce.add(peer);
      if (this.#seenOnce.size > MAX_SEEN_ONCE) dropFirst(this.#seenOnce);
    }
    return key;
  }
}

function dropFirst(collection: Map<string, unknown> | Set<string>): void {
  for (const first of collection.keys()) {
    collection.delete(first);
    return;
  }
}
