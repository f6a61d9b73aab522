import { type Bytes, sameBytes, textAt } from '../bytes.ts';
import { isGif, stripGifMetadata } from './gif-metadata.ts';
import { isJpeg } from './jpeg-segments.ts';
import { stripJpegMetadata } from './jpeg-metadata.ts';
import { isPngSignature } from './png-chunks.ts';
import { stripPngMetadata } from './png-metadata.ts';
import { isTiff } from './tiff-metadata.ts';
import { isWebp, stripWebpMetadata } from './webp-metadata.ts';

/** HEIF and AVIF; JPEG XL; JPEG 2000. */
const BOX_FILES: readonly string[] = ['ftyp', 'JXL ', 'jP  '];

/**
 * Whether a picture may tell more than it shows. What can't be read to its end may; and so may formats that only
 * drawing anew makes clean.
 */
export function hasImageMetadata(bytes: Uint8Array): boolean {
  if (isJpeg(bytes) || isPngSignature(bytes) || isWebp(bytes) || isGif(bytes)) {
    const stripped = stripJpegMetadata(bytes) ?? stripChunkMetadata(bytes);
    return !stripped || !sameBytes(stripped, bytes);
  }
  return BOX_FILES.includes(textAt(bytes, 4, 4)) || isTiff(bytes);
}

/** A PNG, WebP or GIF, still or moving, with nothing but what it shows. Nothing when it can't be read to its end. */
export const stripChunkMetadata = (bytes: Uint8Array): Bytes | undefined =>
  stripPngMetadata(bytes) ?? stripWebpMetadata(bytes) ?? stripGifMetadata(bytes);
