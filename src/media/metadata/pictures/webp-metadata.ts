import { type Bytes, joinBytes, textAt, viewOf } from '../bytes.ts';
import { MAX_PARTS, type Range } from '../ranges.ts';
import { cleanIccProfile } from './icc-profile.ts';

export interface WebpChunk extends Range {
  readonly type: string;
  readonly dataStart: number;
  /** Without the padding byte. */
  readonly dataEnd: number;
}

const FILE_HEADER_BYTES = 12;
const CHUNK_HEADER_BYTES = 8;
/** Position, size and duration of a frame, before the chunks of its image. */
const FRAME_HEADER_BYTES = 16;

const FRAME_KEPT_CHUNKS: ReadonlySet<string> = new Set(['ALPH', 'VP8 ', 'VP8L']);
const WEBP_KEPT_CHUNKS: ReadonlySet<string> = new Set([...FRAME_KEPT_CHUNKS, 'VP8X', 'ANIM', 'ANMF', 'ICCP']);

/** Flags in the first byte of "VP8X", which tell what else the file contains. */
const HAS_PROFILE = 32;
const HAS_EXIF = 8;
const HAS_XMP = 4;

export const isWebp = (bytes: Uint8Array): boolean => textAt(bytes, 0, 4) === 'RIFF' && textAt(bytes, 8, 4) === 'WEBP';

function parseWebpChunks(bytes: Uint8Array): readonly WebpChunk[] | undefined {
  if (!isWebp(bytes)) return undefined;
  const end = 8 + viewOf(bytes).getUint32(4, true);
  return end > bytes.length ? undefined : parseRiffChunks(bytes, FILE_HEADER_BYTES, end);
}

/** The image or animation with its colours. Undefined if its chunks are inconsistent. */
export function stripWebpMetadata(bytes: Uint8Array): Bytes | undefined {
  const chunks = parseWebpChunks(bytes);
  if (!chunks) return undefined;
  const pieces = [bytes.slice(0, FILE_HEADER_BYTES)];
  let hasProfile = false;
  let features: Bytes | undefined;
  for (const chunk of chunks.filter(({ type }) => WEBP_KEPT_CHUNKS.has(type))) {
    const piece = cleanChunk(bytes, chunk);
    if (!piece && chunk.type === 'ANMF') return undefined;
    if (!piece) continue;
    if (chunk.type === 'ICCP') hasProfile = true;
    if (chunk.type === 'VP8X') features ??= piece;
    pieces.push(piece);
  }
  if (features) features[CHUNK_HEADER_BYTES]! &= ~(HAS_EXIF | HAS_XMP | (hasProfile ? 0 : HAS_PROFILE));
  const stripped = joinBytes(pieces);
  viewOf(stripped).setUint32(4, stripped.length - 8, true);
  return stripped;
}

function cleanChunk(bytes: Uint8Array, { type, start, dataStart, dataEnd, end }: WebpChunk): Bytes | undefined {
  const chunk = bytes.slice(start, end);
  if (type === 'ICCP') {
    const profile = cleanIccProfile(bytes.subarray(dataStart, dataEnd));
    if (!profile) return undefined;
    chunk.set(profile, CHUNK_HEADER_BYTES);
  }
  if (type !== 'ANMF') return chunk;
  const pictureStart = dataStart + FRAME_HEADER_BYTES;
  const parts = parseRiffChunks(bytes, pictureStart, dataEnd);
  if (!parts) return undefined;
  const kept = parts.filter((part) => FRAME_KEPT_CHUNKS.has(part.type));
  if (kept.length === parts.length) return chunk;
  const frame = joinBytes([
    bytes.subarray(start, pictureStart),
    ...kept.map((part) => bytes.subarray(part.start, part.end)),
  ]);
  viewOf(frame).setUint32(4, frame.length - CHUNK_HEADER_BYTES, true);
  return frame;
}

/** The chunks of a range. Undefined if they don't fill it exactly. */
function parseRiffChunks(bytes: Uint8Array, from: number, to: number): readonly WebpChunk[] | undefined {
  const view = viewOf(bytes);
  const chunks: WebpChunk[] = [];
  let start = from;
  while (start + CHUNK_HEADER_BYTES <= to && chunks.length < MAX_PARTS) {
    const dataStart = start + CHUNK_HEADER_BYTES;
    const dataEnd = dataStart + view.getUint32(start + 4, true);
    const end = dataEnd + ((dataEnd - dataStart) % 2);
    if (end > to) return undefined;
    chunks.push({ type: textAt(bytes, start, 4), start, dataStart, dataEnd, end });
    start = end;
  }
  return start === to ? chunks : undefined;
}
