// Camera images that the browser can't decode, and so can't encode again.
import { sniffImageMime } from '#src/core/media/sniff-image-mime.ts';
import { textAt, wordSet } from '../bytes.ts';
import { isHeifBrand, stripHeifMetadata } from './heif-metadata.ts';
import { isTiff, stripTiffMetadata } from './tiff-metadata.ts';

const ALWAYS_DECODED = wordSet('image/jpeg image/png image/gif image/webp image/avif image/bmp image/svg+xml');
const RAW_STARTS: readonly string[] = ['IIRO', 'IIRS', 'MMOR', 'IIU\0'];

/** The type of an image, from the first 64 bytes of its file. */
export function sniffCameraImageMime(bytes: Uint8Array): string | undefined {
  const known = sniffImageMime(bytes);
  if (known) return known;
  if (isTiff(bytes)) return 'image/tiff';
  if (RAW_STARTS.includes(textAt(bytes, 0, 4))) return 'image/x-raw';
  if (textAt(bytes, 4, 8) === 'ftypcrx ') return 'image/x-canon-cr3';
  return isHeifBrand(bytes) ? 'image/heif' : undefined;
}

export async function canDecodeImage(file: Blob, mime: string): Promise<boolean> {
  if (ALWAYS_DECODED.has(mime.toLowerCase())) return true;
  try {
    (await createImageBitmap(file)).close();
    return true;
  } catch {
    return false; // It can't be decoded.
  }
}

/**
 * The image as a plain file, without location, date and camera data. Supports TIFF, raw formats based on it, HEIF and
 * AVIF. Undefined if the data can't be removed reliably. Then the image must not be sent.
 */
export async function stripUndecodableImage(file: File): Promise<File | undefined> {
  const bytes = new Uint8Array(await file.arrayBuffer());
  const strip = isTiff(bytes) ? stripTiffMetadata : isHeifBrand(bytes) ? stripHeifMetadata : undefined;
  if (!strip?.(bytes)) return undefined;
  return new File([bytes], file.name, { type: 'application/octet-stream', lastModified: file.lastModified });
}
