import type { AttachmentEncryption } from '#src/core/contracts/media.ts';

/** The entries of a file's `imeta` tag. The URL comes first. */
export type AttachmentEntries = readonly (readonly [name: string, value: string])[];

/** A file, or a source that is only read when its upload starts. */
export type UploadSource = File | LaterFile;

export interface LaterFile {
  readonly name: string;
  /** The MIME type as far as it is known, such as "image/*". */
  readonly type: string;
  readonly size?: number | undefined;
  readonly load: () => Promise<File>;
}

export interface SourceOptions {
  /** Hide the image or video until the reader taps it. */
  readonly spoiler?: boolean | undefined;
}

export interface Attachment {
  readonly url: string;
  readonly entries: AttachmentEntries;
  readonly encryption?: AttachmentEncryption | undefined;
  /** The file's name on this device. */
  readonly label: string;
  /** The URL of a small preview, only for the author. */
  readonly icon?: string | undefined;
}

export interface PendingUpload {
  readonly id: number;
  readonly label: string;
  readonly previewUrl?: string | undefined;
  readonly phase: 'processing' | 'uploading';
  /** From 0 to 1; undefined if preparing the file is quick. */
  readonly progress?: number | undefined;
}

/** In the order in which they were added. */
export type TrayItem = ({ readonly kind: 'attachment' } & Attachment) | ({ readonly kind: 'pending' } & PendingUpload);

/** Whether the draft stores the file. The keys of encrypted ones are never stored. */
export const isStored = (item: TrayItem): item is TrayItem & { readonly kind: 'attachment' } =>
  item.kind === 'attachment' && !item.encryption;

/** What the composer needs to know about the attached files. */
export interface Attached {
  readonly urls: readonly string[];
  /** The `imeta` tags of the files whose URLs are in the text. */
  readonly tagsIn: (text: string) => string[][];
  /** A file is still uploading. The message waits for it. */
  readonly isPending: boolean;
  /** Removes the files whose URLs are in the sent text. The returned function restores them. */
  readonly handOver: (text: string) => () => void;
}

export const NOTHING_ATTACHED: Attached = { urls: [], tagsIn: () => [], isPending: false, handOver: () => () => {} };
/** A draft has files, and the code that shows them is still loading. */
export const STORED_FILES: Attached = { ...NOTHING_ATTACHED };
