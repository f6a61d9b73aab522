// Nostr events in wire format (NIP-01). Ids are plain strings here: parse one to get its branded type.

export interface NostrEvent {
  readonly id: string;
  readonly pubkey: string;
  readonly created_at: number;
  readonly kind: number;
  readonly tags: string[][];
  readonly content: string;
  readonly sig: string;
}

/** An event without a signature: the innermost layer of encrypted messages, and what the device database returns. */
export type Rumor = Omit<NostrEvent, 'sig'>;

/** What a signer gets to sign. */
export type EventTemplate = Pick<NostrEvent, 'kind' | 'content' | 'tags' | 'created_at'>;

export interface NostrFilter {
  readonly ids?: readonly string[];
  readonly authors?: readonly string[];
  readonly kinds?: readonly number[];
  readonly since?: number;
  readonly until?: number;
  readonly limit?: number;
  /** NIP-50; the device database also understands its own search terms. */
  readonly search?: string;
  readonly [tag: `#${string}`]: readonly string[] | undefined;
}
