import { imageBoxFor } from '../pictures/image-box.ts';

/**
 * The place of a film in a message, by its size as width, "x" and height. Without one its height is fixed, and stays
 * when the film itself tells its ratio: nothing below it moves.
 */
export const messageVideoBox = (dim: string | undefined, ratio = 16 / 9) =>
  imageBoxFor(dim) ?? { height: 216, aspectRatio: ratio };
