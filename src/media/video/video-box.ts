import { imageBoxFor } from '../pictures/image-box.ts';

/**
 * The space for a video in a message. `dim`: its size, such as "800x600". Without that, the height is fixed, so that
 * nothing below moves when the video's aspect ratio is known.
 */
export const messageVideoBox = (dim: string | undefined, ratio = 16 / 9) =>
  imageBoxFor(dim) ?? { height: 216, aspectRatio: ratio };
