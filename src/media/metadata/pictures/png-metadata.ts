import { Unzlib, zlibSync } from 'fflate';
import { type Bytes, joinBytes, sameBytes, textBytes, viewOf, wordSet } from '../bytes.ts';
import { orientationTiff, readTiffOrientation } from './exif-orientation.ts';
import { cleanIccProfile } from './icc-profile.ts';
import { listPngChunks, PNG_SIGNATURE_BYTES, type PngChunk } from './png-chunks.ts';

/** Needed for correct colours and for animations. */
const PNG_KEPT_CHUNKS = wordSet(
  'IHDR PLTE IDAT IEND tRNS gAMA cHRM sRGB iCCP sBIT cICP mDCV cLLI bKGD pHYs acTL fcTL fdAT',
);

/** Replaces the name of the profile, which often is that of a screen or camera. */
const PROFILE_NAME = 'icc';
const MAX_PROFILE_BYTES = 4 * 2 ** 20;
/** One kilobyte of a decompression bomb unpacks to a megabyte at most. */
const UNPACK_BYTES = 1_024;

/**
 * The image with its colours and orientation. `keeps` selects further chunks to keep. Undefined if the file is
 * truncated.
 */
export function stripPngMetadata(bytes: Uint8Array, keeps?: (chunk: PngChunk) => boolean): Bytes | undefined {
  const list = listPngChunks(bytes);
  if (!list?.complete) return undefined;
  const pieces = [bytes.subarray(0, PNG_SIGNATURE_BYTES)];
  const firstProfile = list.chunks.find(({ type }) => type === 'iCCP');
  for (const chunk of list.chunks) {
    const data = bytes.subarray(chunk.dataStart, chunk.dataEnd);
    // An image may have only one profile, and unpacking many takes long.
    if (chunk.type === 'iCCP') pieces.push(chunk === firstProfile ? cleanProfileChunk(data) : new Uint8Array());
    else if (chunk.type === 'eXIf') pieces.push(orientationChunk(data));
    else if (PNG_KEPT_CHUNKS.has(chunk.type) || keeps?.(chunk)) pieces.push(bytes.subarray(chunk.start, chunk.end));
  }
  return joinBytes(pieces);
}

/** Browsers rotate a PNG according to its EXIF data. */
function orientationChunk(exif: Uint8Array): Bytes {
  const orientation = readTiffOrientation(exif);
  return orientation === undefined || orientation === 1
    ? new Uint8Array()
    : pngChunk('eXIf', Uint8Array.from(orientationTiff(orientation)));
}

/** Empty if the profile can't be read. */
function cleanProfileChunk(data: Uint8Array): Bytes {
  const nameEnd = data.subarray(0, 80).indexOf(0);
  const packed = data.subarray(nameEnd + 2); // Skips the name and the compression method.
  const profile = nameEnd < 0 ? undefined : unpackProfile(packed);
  const clean = profile && cleanIccProfile(profile);
  if (!clean) return new Uint8Array();
  // A clean profile isn't packed again: the bytes could differ, and the image would never count as clean.
  const repacked = sameBytes(clean, profile) ? packed : zlibSync(clean);
  return pngChunk('iCCP', joinBytes([textBytes(`${PROFILE_NAME}\0\0`), repacked]));
}

function unpackProfile(packed: Uint8Array): Bytes | undefined {
  const parts: Uint8Array[] = [];
  let length = 0;
  const unpacker = new Unzlib((part) => {
    parts.push(part);
    length += part.length;
  });
  try {
    for (let at = 0; at < packed.length && length <= MAX_PROFILE_BYTES; at += UNPACK_BYTES) {
      unpacker.push(packed.subarray(at, at + UNPACK_BYTES), at + UNPACK_BYTES >= packed.length);
    }
  } catch {
    return undefined; // The image is shown without its profile.
  }
  return length <= MAX_PROFILE_BYTES ? joinBytes(parts) : undefined;
}

function pngChunk(type: string, data: Uint8Array): Bytes {
  const chunk = joinBytes([new Uint8Array(4), textBytes(type), data, new Uint8Array(4)]);
  const view = viewOf(chunk);
  view.setUint32(0, data.length);
  view.setUint32(chunk.length - 4, crc32(chunk.subarray(4, -4)));
  return chunk;
}

/** Calculated bit by bit, because it is only used for small chunks. */
function crc32(bytes: Uint8Array): number {
  let crc = 0xffff_ffff;
  for (const byte of bytes) {
    crc ^= byte;
    for (let bit = 0; bit < 8; bit++) crc = (crc >>> 1) ^ (crc & 1 ? 0xedb8_8320 : 0);
  }
  return ~crc >>> 0;
}
