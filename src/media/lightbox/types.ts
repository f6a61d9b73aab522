import type { AttachmentEncryption } from '#src/core/contracts/media.ts';

/** One picture or film of the viewer. Its address is also its identity. */
export interface LightboxItem {
  readonly url: string;
  readonly mime?: string | undefined;
  /** A picture of a film. */
  readonly poster?: string | undefined;
  /** Width, "x" and height. */
  readonly dim?: string | undefined;
  readonly blurhash?: string | undefined;
  readonly encryption?: AttachmentEncryption | undefined;
  readonly fallbacks?: readonly string[] | undefined;
  readonly alt?: string | undefined;
  readonly spoiler?: boolean | undefined;
}

export const isVideoItem = ({ mime }: LightboxItem): boolean => mime?.startsWith('video/') === true;
