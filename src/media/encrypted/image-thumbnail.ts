// Small images as data URLs, for places that can't load images: notifications, and the phone's call screen.
import { asDataUrl } from '#src/core/base64.ts';
import type { EncryptedImageRef } from '#src/core/contracts/media.ts';
import { sniffImageMime } from '#src/core/media/sniff-image-mime.ts';
import { drawOffscreen } from '../prepare/blurhash-of.ts';
import { hasTransparency } from '../pictures/has-transparency.ts';
import { openEncryptedImage, type OpenImageOptions } from './encrypted-image.ts';

const MAX_SIDE_PX = 256;
/** Up to this size, PNG is better than JPEG. */
const MAX_PNG_BYTES = 16_384;
const MAX_URL_LENGTH = 49_152;
const QUALITIES = [0.85, 0.6];
const TIMEOUT_MS = 8_000;

/** Undefined if it isn't an image, or stays too large. No function in this file rejects. */
export async function makeImageThumbnail(picture: Blob, maxSide = MAX_SIDE_PX): Promise<string | undefined> {
  if (!picture.type.startsWith('image/') || picture.type === 'image/svg+xml') return undefined;
  try {
    const bitmap = await createImageBitmap(picture);
    const scale = Math.min(1, maxSide / Math.max(bitmap.width, bitmap.height));
    const size = [bitmap.width, bitmap.height].map((side) => Math.round(side * scale)) as [number, number];
    const { canvas, context } = drawOffscreen(bitmap, ...size);
    bitmap.close();

    const png = await canvas.convertToBlob({ type: 'image/png' });
    if (png.size <= MAX_PNG_BYTES) return await asDataUrl(png);
    const isClear = hasTransparency(context, canvas);
    if (isClear && urlLength(png) <= MAX_URL_LENGTH) return await asDataUrl(png);
    const type = isClear ? 'image/webp' : 'image/jpeg';
    for (const quality of QUALITIES) {
      const smaller = await canvas.convertToBlob({ type, quality });
      if (smaller.type !== type) return undefined; // Browsers without this encoder return a PNG.
      if (urlLength(smaller) <= MAX_URL_LENGTH) return await asDataUrl(smaller);
    }
    return undefined;
  } catch {
    return undefined;
  }
}

export async function encryptedImageThumbnail(
  image: EncryptedImageRef,
  options?: OpenImageOptions,
): Promise<string | undefined> {
  try {
    const { bytes, mime } = await openEncryptedImage(image, options);
    return await makeImageThumbnail(new Blob([bytes], { type: mime }));
  } catch {
    return undefined;
  }
}

export async function thumbnailFromUrl(url: string | undefined): Promise<string | undefined> {
  if (!url) return undefined;
  try {
    const response = await fetch(url, { signal: AbortSignal.timeout(TIMEOUT_MS) });
    if (!response.ok) return undefined;
    const picture = await response.blob();
    const type = sniffImageMime(new Uint8Array(await picture.slice(0, 64).arrayBuffer())) ?? picture.type;
    return await makeImageThumbnail(new Blob([picture], { type }));
  } catch {
    return undefined;
  }
}

const urlLength = ({ size, type }: Blob): number => `data:${type};base64,`.length + 4 * Math.ceil(size / 3);
