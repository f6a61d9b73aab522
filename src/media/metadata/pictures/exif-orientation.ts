import { textAt, viewOf } from '../bytes.ts';

export const EXIF_HEADER = 'Exif\0\0';

const ORIENTATION_TAG = 274;
const SHORT = 3;

/** The orientation of an image, from 1 to 8. `start` and `end` delimit the payload of a JPEG's EXIF segment. */
export const readExifOrientation = (bytes: Uint8Array, start: number, end: number): number | undefined =>
  textAt(bytes, start, EXIF_HEADER.length) === EXIF_HEADER
    ? readTiffOrientation(bytes.subarray(start + EXIF_HEADER.length, end))
    : undefined;

/** The same for the TIFF data inside. */
export function readTiffOrientation(tiff: Uint8Array): number | undefined {
  const byteOrder = textAt(tiff, 0, 2);
  if (tiff.length < 8 || (byteOrder !== 'II' && byteOrder !== 'MM')) return undefined;
  const isLittle = byteOrder === 'II';
  const view = viewOf(tiff);
  const directory = view.getUint32(4, isLittle);
  if (directory + 2 > tiff.length) return undefined;
  const count = view.getUint16(directory, isLittle);
  for (let at = directory + 2, index = 0; index < count && at + 12 <= tiff.length; at += 12, index++) {
    if (view.getUint16(at, isLittle) !== ORIENTATION_TAG || view.getUint16(at + 2, isLittle) !== SHORT) continue;
    const orientation = view.getUint16(at + 8, isLittle);
    return orientation >= 1 && orientation <= 8 ? orientation : undefined;
  }
  return undefined;
}

/** "MM", 42, and the first directory at 8: one entry, tag 274 of one SHORT; no further directory. */
const ORIENTATION_TIFF = [77, 77, 0, 42, 0, 0, 0, 8, 0, 1, 1, 18, 0, 3, 0, 0, 0, 1, 0, 0, 0, 0, 0, 0, 0, 0];

/** TIFF data that contains only the orientation. */
export const orientationTiff = (orientation: number): readonly number[] => ORIENTATION_TIFF.with(19, orientation);
