// Makes small copies of large images.
import { sniffImageMime } from '#src/core/media/sniff-image-mime.ts';
import { openPicture } from '#src/core/media/open-picture.ts';
import { isTooLargeToDraw, type OpenedPicture } from '#src/core/media/opened-pictures.ts';
import { lazyModule } from '#src/core/waves.ts';
import { isCanvasReadbackReliable } from '#src/shell/ui/people/canvas-readback.ts';
import { createQueue } from '#src/core/create-queue.ts';
import { isAnimatedImage } from './is-animated-image.ts';
import type { CopyRequest, SmallCopy, StillCopy } from './downscale-cache.ts';
import { MIN_GAIN, scaledSize } from './smaller-size.ts';

const loadDecoder = lazyModule('page', () => import('./decoded-animation.ts'));

const SNIFFED_BYTES = 4_096;
const QUALITY = 0.9;
const decodeInTurn = createQueue(2);

/**
 * Returns the image itself if a copy would be no better. Undefined if it can't be shown, or if it is so large that it
 * should only load on request.
 */
export async function downscaleImage({ url, size, still }: CopyRequest): Promise<SmallCopy | undefined> {
  const picture = await openPicture(url);
  if (!picture) return undefined;
  const copy = isTooLargeToDraw(picture) ? undefined : await copyOf(picture, size, still).catch(() => picture);
  if (copy !== picture) picture.close();
  return copy;
}

async function copyOf(picture: OpenedPicture, size: number, still: boolean): Promise<SmallCopy> {
  if (!isCanvasReadbackReliable()) return picture;
  const blob = picture.blob ?? (await (await fetch(picture.src)).blob());
  const head = new Uint8Array(await blob.slice(0, SNIFFED_BYTES).arrayBuffer());
  const type = sniffImageMime(head) ?? blob.type;
  const moves = !still && isAnimatedImage(type, head);
  return decodeInTurn<SmallCopy>(async () => {
    if (!moves) return (await copyFirstFrame(blob, size, still)) ?? picture;
    const { decodeAnimation } = await loadDecoder();
    return (await decodeAnimation(blob, type, size)) ?? picture;
  });
}

async function copyFirstFrame(blob: Blob, size: number, still: boolean): Promise<StillCopy | undefined> {
  const picture = await createImageBitmap(blob);
  try {
    const scale = size / Math.min(picture.width, picture.height);
    if (scale * MIN_GAIN >= 1 && !still) return undefined;
    const { width, height } = scaledSize(picture.width, picture.height, Math.min(1, scale));
    const canvas = new OffscreenCanvas(width, height);
    const context = canvas.getContext('2d');
    if (!context) return undefined;
    context.imageSmoothingQuality = 'high';
    context.drawImage(picture, 0, 0, width, height);
    const copy = await canvas.convertToBlob({ type: 'image/webp', quality: QUALITY });
    const src = URL.createObjectURL(copy);
    return { src, bytes: copy.size, close: () => URL.revokeObjectURL(src) };
  } finally {
    picture.close();
  }
}
