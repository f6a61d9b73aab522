import { number, openObject, text } from '#src/core/shapes.ts';

export interface GifPreview {
  readonly src: string;
  readonly type: string;
}

/** Others may have written further fields into it, which stay. */
export interface Gif {
  readonly id: string;
  readonly title: string;
  /** What is sent. */
  readonly url: string;
  readonly width: number;
  readonly height: number;
  /** The same as a video, which is smaller. The first one that plays will do. */
  readonly previewSources?: readonly GifPreview[] | undefined;
}

export const GIF_SHAPE = openObject({ id: text, title: text, url: text, width: number, height: number });
