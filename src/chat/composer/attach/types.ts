import type { AttachmentEncryption } from '#src/core/contracts/media.ts';

/** What a message says about a file: the entries of its `imeta` tag, the address first. */
export type AttachmentEntries = readonly (readonly [name: string, value: string])[];

export interface Attachment {
  readonly url: string;
  readonly entries: AttachmentEntries;
  readonly encryption?: AttachmentEncryption | undefined;
  /** As it was called on this device. */
  readonly label: string;
}

export interface PendingUpload {
  readonly id: number;
  readonly label: string;
  readonly previewUrl?: string | undefined;
  readonly phase: 'processing' | 'uploading';
}

/** In the order in which they were added. */
export type TrayItem = ({ readonly kind: 'attachment' } & Attachment) | ({ readonly kind: 'pending' } & PendingUpload);

/** What the composer has to know of the files beside its text. */
export interface Attached {
  readonly urls: readonly string[];
  readonly tags: readonly string[][];
  /** One is still on its way to the media servers; the message waits for it. */
  readonly isPending: boolean;
  /** The message has them now. The returned function brings them back. */
  readonly handOver: () => () => void;
}

export const NOTHING_ATTACHED: Attached = { urls: [], tags: [], isPending: false, handOver: () => () => {} };
