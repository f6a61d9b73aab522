import { type Bytes, joinBytes, textAt, textBytes } from '../bytes.ts';
import type { Range } from '../ranges.ts';
import { EXIF_HEADER, orientationTiff, readExifOrientation } from './exif-orientation.ts';
import { cleanIccProfile } from './icc-profile.ts';
import { isJpeg, type JpegSegment, parseJpegSegments, SCAN_DATA } from './jpeg-segments.ts';

const APP0 = 0xe0;
const APP1 = 0xe1;
const APP2 = 0xe2;
const APP14 = 0xee;

const ICC_HEADER = 'ICC_PROFILE\0';
/** The header, the number of this part, and how many parts the profile has. */
const ICC_PART_HEADER_BYTES = ICC_HEADER.length + 2;

/**
 * The first image of the file, with its colours and orientation, but without other metadata. Undefined if there is
 * none.
 */
export function stripJpegMetadata(bytes: Uint8Array): Bytes | undefined {
  const segments = parseJpegSegments(bytes);
  if (!segments) return undefined;
  const [start, ...others] = segments;
  const pieces = [bytes.subarray(start!.start, start!.end)];
  const orientation = findOrientation(bytes, segments);
  if (orientation !== undefined && orientation !== 1) pieces.push(orientationApp1(orientation));
  const profile = cleanProfileParts(bytes, segments);
  for (const segment of others) {
    const piece = profile.get(segment) ?? keptPart(bytes, segment);
    if (piece) pieces.push(piece);
  }
  return joinBytes(pieces);
}

/**
 * Some formats contain complete JPEG files at absolute positions. Overwrites their metadata in place. Throws a
 * `RangeError` if one can't be read.
 */
export function blankEmbeddedJpegs(bytes: Uint8Array, pictures: readonly Range[]): void {
  let jpegBytes = 0;
  for (const { start, end } of pictures) {
    const jpeg = bytes.subarray(start, end);
    if (!isJpeg(jpeg)) continue;
    // In a malicious file they could overlap, and would be read again and again.
    jpegBytes += jpeg.length;
    const segments = jpegBytes <= bytes.length ? parseJpegSegments(jpeg) : undefined;
    if (!segments) throw new RangeError('no readable JPEG');
    for (const segment of segments) {
      const keptBytes = keptPart(jpeg, segment)?.length ?? 0;
      jpeg.fill(0, Math.max(segment.dataStart, segment.start + keptBytes), segment.end);
    }
    jpeg.fill(0, segments.at(-1)!.end);
  }
}

/** An EXIF segment that contains only the orientation. */
export const orientationApp1 = (orientation: number): Bytes =>
  Uint8Array.of(0xff, APP1, 0, 34, ...textBytes(EXIF_HEADER), ...orientationTiff(orientation));

function findOrientation(bytes: Uint8Array, segments: readonly JpegSegment[]): number | undefined {
  for (const { marker, dataStart, end } of segments) {
    if (marker === SCAN_DATA) return undefined;
    const orientation = marker === APP1 ? readExifOrientation(bytes, dataStart, end) : undefined;
    if (orientation !== undefined) return orientation;
  }
  return undefined;
}

/**
 * Of the application segments, keeps only the two that are needed for decoding the image, without a thumbnail in them.
 */
function keptPart(bytes: Uint8Array, { marker, start, dataStart, end }: JpegSegment): Uint8Array | undefined {
  if (marker === SCAN_DATA || (marker >= 0xc0 && marker <= 0xdf)) return bytes.subarray(start, end);
  const data = bytes.subarray(dataStart, end);
  if (marker === APP14 && textAt(data, 0, 5) === 'Adobe')
    return withData(bytes, start, dataStart, data.subarray(0, 12));
  if (marker !== APP0 || textAt(data, 0, 5) !== 'JFIF\0' || data.length < 14) return undefined;
  const header = data.slice(0, 14);
  header.fill(0, 12); // Width and height of the thumbnail.
  return withData(bytes, start, dataStart, header);
}

function withData(bytes: Uint8Array, start: number, dataStart: number, data: Uint8Array): Bytes {
  const segment = joinBytes([bytes.subarray(start, dataStart), data]);
  segment[dataStart - start - 1] = data.length + 2;
  segment[dataStart - start - 2] = 0;
  return segment;
}

/** The segments with the colour profile, cleaned. Empty if it can't be cleaned. */
function cleanProfileParts(bytes: Uint8Array, segments: readonly JpegSegment[]): ReadonlyMap<JpegSegment, Bytes> {
  const parts = segments
    .filter(({ marker, dataStart }) => marker === APP2 && textAt(bytes, dataStart, ICC_HEADER.length) === ICC_HEADER)
    .map((segment) => ({ segment, start: segment.dataStart + ICC_PART_HEADER_BYTES }))
    .filter(({ segment, start }) => start <= segment.end)
    .sort((a, b) => bytes[a.start - 2]! - bytes[b.start - 2]!);
  const profile = cleanIccProfile(joinBytes(parts.map(({ segment, start }) => bytes.subarray(start, segment.end))));
  const clean = new Map<JpegSegment, Bytes>();
  let at = 0;
  for (const { segment, start } of profile ? parts : []) {
    const length = segment.end - start;
    clean.set(segment, joinBytes([bytes.subarray(segment.start, start), profile!.subarray(at, at + length)]));
    at += length;
  }
  return clean;
}
