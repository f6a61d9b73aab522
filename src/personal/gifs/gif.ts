import { number, openObject, text } from '#src/core/shapes.ts';

export interface GifPreview {
  readonly src: string;
  readonly type: string;
}

/** Unknown fields from other versions are kept. */
export interface Gif {
  readonly id: string;
  readonly title: string;
  /** The URL that is sent. */
  readonly url: string;
  readonly width: number;
  readonly height: number;
  /** Smaller video versions. The first one that plays is used. */
  readonly previewSources?: readonly GifPreview[] | undefined;
}

export const GIF_SHAPE = openObject({ id: text, title: text, url: text, width: number, height: number });
