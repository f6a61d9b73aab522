import type { NostrEvent } from '#src/core/contracts/events.ts';
import type { EventId, Pubkey } from '#src/core/contracts/ids.ts';

/** A signed and encrypted text, with the keys that decrypt only this text. */
export interface ProvenSeal {
  readonly seal: NostrEvent;
  /** In hex. */
  readonly keys: string;
}

/** A pinned message as stored in the list. Every reader can verify its author and text. */
export interface PinEntry extends ProvenSeal {
  /** The id of the message's wrap. Not used for verification. */
  readonly wrap?: string;
  /** The author's latest edit of the message. */
  readonly edit?: ProvenSeal;
}

export interface PinEdit {
  readonly content: string;
  readonly ms: number;
}

/** A pin with a valid proof. */
export interface VerifiedPin {
  readonly rumorId: EventId;
  readonly author: Pubkey;
  readonly kind: number;
  /** Includes the latest edit, if that is proven too. */
  readonly content: string;
  readonly tags: string[][];
  readonly ms: number;
  readonly createdAt: number;
  readonly edited?: PinEdit;
  /** Kept unchanged when the list is rewritten. */
  readonly entry: PinEntry;
}
