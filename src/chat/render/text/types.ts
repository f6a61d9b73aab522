import type { AttachmentEncryption } from '#src/core/contracts/media.ts';

/** What a message's text is read from: an event, a rumor or a row shaped like one. */
export interface ContentEvent {
  readonly id: string;
  readonly pubkey: string;
  readonly kind: number;
  readonly tags: string[][];
  readonly content: string;
}

export interface ContentImageRef {
  readonly url: string;
  readonly encryption?: AttachmentEncryption;
  readonly mime?: string;
  readonly dim?: string;
  readonly blurhash?: string;
  readonly fallbacks?: readonly string[];
  readonly alt?: string;
  readonly spoiler?: boolean;
  readonly thumb?: string;
}
