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
 * Whether an image may contain metadata. Also true if it can't be read completely, and for formats that can only be
 * cleaned by encoding the image again.
 */
export function hasImageMetadata(bytes: Uint8Array): boolean {
  if (isJpeg(bytes) || isPngSignature(bytes) || isWebp(bytes) || isGif(bytes)) {
    const stripped = stripJpegMetadata(bytes) ?? stripChunkMetadata(bytes);
    return !stripped || !sameBytes(stripped, bytes);
  }
  return BOX_FILES.includes(textAt(bytes, 4, 4)) || isTiff(bytes);
}

/**
 * Removes the metadata of a PNG, WebP or GIF, whether it is animated or not. Undefined if it can't be read completely.
 */
export const stripChunkMetadata = (bytes: Uint8Array): Bytes | undefined =>
  stripPngMetadata(bytes) ?? stripWebpMetadata(bytes) ?? stripGifMetadata(bytes);
