import type { NostrEvent } from '#src/core/contracts/events.ts';
import type { EventId, Pubkey } from '#src/core/contracts/ids.ts';

/** Something that somebody has signed and encrypted, with what opens this one text and no other. */
export interface ProvenSeal {
  readonly seal: NostrEvent;
  /** In hex. */
  readonly keys: string;
}

/** A pinned message as the list keeps it: everybody who reads it can check that its author wrote exactly this. */
export interface PinEntry extends ProvenSeal {
  /** The wrap that brought the message. Nothing depends on it. */
  readonly wrap?: string;
  /** What the author has made of the message since. */
  readonly edit?: ProvenSeal;
}

export interface PinEdit {
  readonly content: string;
  readonly ms: number;
}

/** A pin whose proof holds. */
export interface VerifiedPin {
  readonly rumorId: EventId;
  readonly author: Pubkey;
  readonly kind: number;
  /** As it was last edited, as far as that is proven too. */
  readonly content: string;
  readonly tags: string[][];
  readonly ms: number;
  readonly createdAt: number;
  readonly edited?: PinEdit;
  /** Written back as it was when the list changes. */
  readonly entry: PinEntry;
}
