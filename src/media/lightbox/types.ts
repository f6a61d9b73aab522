import type { AttachmentEncryption } from '#src/core/contracts/media.ts';

/** An image or a video in the viewer, identified by its URL. */
export interface LightboxItem {
  readonly url: string;
  readonly mime?: string | undefined;
  /** Preview image of a video. */
  readonly poster?: string | undefined;
  /** Such as "800x600". */
  readonly dim?: string | undefined;
  readonly blurhash?: string | undefined;
  readonly encryption?: AttachmentEncryption | undefined;
  readonly fallbacks?: readonly string[] | undefined;
  readonly alt?: string | undefined;
  readonly spoiler?: boolean | undefined;
}

export const isVideoItem = ({ mime }: LightboxItem): boolean => mime?.startsWith('video/') === true;
