import { MAX_PARTS, type Range } from '../ranges.ts';

/** Stands for the data of a scan. No marker has this number. */
export const SCAN_DATA = 0;

export interface JpegSegment extends Range {
  /** The second byte of its marker. */
  readonly marker: number;
  /** After marker and length. */
  readonly dataStart: number;
}

const START_OF_IMAGE = 0xd8;
const END_OF_IMAGE = 0xd9;
const START_OF_SCAN = 0xda;

export const isJpeg = (bytes: Uint8Array): boolean =>
  bytes[0] === 0xff && bytes[1] === START_OF_IMAGE && bytes[2] === 0xff;

/**
 * The first image, from its start marker to its end marker. Phones append a second image or a video. If the file is
 * truncated after the first scan has begun, the image ends there. Undefined if nothing would be visible.
 */
export function parseJpegSegments(bytes: Uint8Array): readonly JpegSegment[] | undefined {
  if (!isJpeg(bytes)) return undefined;
  const segments: JpegSegment[] = [{ marker: START_OF_IMAGE, start: 0, dataStart: 2, end: 2 }];
  let hasScan = false;
  let start = 2;
  while (start + 1 < bytes.length && bytes[start] === 0xff && segments.length < MAX_PARTS) {
    let at = start;
    while (bytes[at + 1] === 0xff) at++; // Any number of these may precede a marker.
    const marker = bytes[at + 1];
    if (marker === undefined || marker === 0 || (marker === START_OF_IMAGE && hasScan)) break;
    if (marker === END_OF_IMAGE) {
      segments.push({ marker, start, dataStart: at + 2, end: at + 2 });
      break;
    }
    if (hasNoLength(marker)) {
      start = at + 2;
      continue;
    }
    const length = at + 4 <= bytes.length ? (bytes[at + 2]! << 8) | bytes[at + 3]! : 0;
    const end = at + 2 + length;
    if (length < 2 || end > bytes.length) break;
    segments.push({ marker, start, dataStart: at + 4, end });
    start = end;
    if (marker !== START_OF_SCAN) continue;
    start = endOfScan(bytes, end);
    segments.push({ marker: SCAN_DATA, start: end, dataStart: end, end: start });
    hasScan = true;
  }
  return hasScan ? segments : undefined;
}

const hasNoLength = (marker: number): boolean => marker === 1 || isRestart(marker) || marker === START_OF_IMAGE;

const isRestart = (marker: number): boolean => marker >= 0xd0 && marker <= 0xd7;

/** The position of the next marker that isn't part of the scan. */
function endOfScan(bytes: Uint8Array, from: number): number {
  let at = bytes.indexOf(0xff, from);
  while (at >= 0 && at + 1 < bytes.length) {
    const next = bytes[at + 1]!;
    if (next !== 0 && next !== 0xff && !isRestart(next)) return at;
    at = bytes.indexOf(0xff, next === 0xff ? at + 1 : at + 2);
  }
  return bytes.length;
}
