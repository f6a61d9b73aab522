import type { AttachmentEncryption } from '#src/core/contracts/media.ts';

/** What a message says about a file: the entries of its `imeta` tag, the address first. */
export type AttachmentEntries = readonly (readonly [name: string, value: string])[];

/** A file, or one that is read only when its turn has come. */
export type UploadSource = File | LaterFile;

export interface LaterFile {
  readonly name: string;
  /** As far as it is known: "image/*" will do. */
  readonly type: string;
  readonly size?: number | undefined;
  readonly load: () => Promise<File>;
}

export interface SourceOptions {
  /** Pictures and videos are covered until somebody taps them. */
  readonly spoiler?: boolean | undefined;
}

export interface Attachment {
  readonly url: string;
  readonly entries: AttachmentEntries;
  readonly encryption?: AttachmentEncryption | undefined;
  /** As it was called on this device. */
  readonly label: string;
  /** The address of a small picture of it, for the writer alone. */
  readonly icon?: string | undefined;
}

export interface PendingUpload {
  readonly id: number;
  readonly label: string;
  readonly previewUrl?: string | undefined;
  readonly phase: 'processing' | 'uploading';
  /** From 0 to 1, where the preparation takes long enough to tell. */
  readonly progress?: number | undefined;
}

/** In the order in which they were added. */
export type TrayItem = ({ readonly kind: 'attachment' } & Attachment) | ({ readonly kind: 'pending' } & PendingUpload);

/** What the composer has to know of the files beside its text. */
export interface Attached {
  readonly urls: readonly string[];
  /** Of those that the text names. */
  readonly tagsIn: (text: string) => string[][];
  /** One is still on its way to the media servers; the message waits for it. */
  readonly isPending: boolean;
  /** The message has those that its text names; without one all of them go. The returned function brings them back. */
  readonly handOver: (text?: string) => () => void;
}

export const NOTHING_ATTACHED: Attached = { urls: [], tagsIn: () => [], isPending: false, handOver: () => () => {} };
