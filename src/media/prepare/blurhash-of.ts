import { encode } from 'blurhash';

const WIDTH_PX = 64;

/** Works in workers and in pages. */
export function drawOffscreen(picture: ImageBitmap | OffscreenCanvas, width: number, height: number) {
  const canvas = new OffscreenCanvas(Math.max(1, width), Math.max(1, height));
  const context = canvas.getContext('2d');
  if (!context) throw new Error('Canvas 2D context unavailable');
  context.imageSmoothingQuality = 'high';
  context.drawImage(picture, 0, 0, canvas.width, canvas.height);
  return { canvas, context };
}

/** A few colours to show until the image has loaded. */
export function blurhashOf(picture: ImageBitmap | OffscreenCanvas): string | undefined {
  try {
    const height = Math.max(1, Math.round((picture.height * WIDTH_PX) / picture.width));
    const { canvas, context } = drawOffscreen(picture, WIDTH_PX, height);
    const { data } = context.getImageData(0, 0, canvas.width, canvas.height);
    return encode(data, canvas.width, canvas.height, 4, 3);
  } catch {
    return undefined; // The image works without it.
  }
}
