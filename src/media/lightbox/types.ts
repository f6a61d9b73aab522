import type { AttachmentEncryption } from '#src/core/contracts/media.ts';

/** One picture of the viewer. Its address is also its identity. */
export interface LightboxItem {
  readonly url: string;
  readonly mime?: string | undefined;
  /** Width, "x" and height. */
  readonly dim?: string | undefined;
  readonly blurhash?: string | undefined;
  readonly encryption?: AttachmentEncryption | undefined;
  readonly fallbacks?: readonly string[] | undefined;
  readonly alt?: string | undefined;
  readonly spoiler?: boolean | undefined;
}
