import { textAt, viewOf } from '../bytes.ts';
import { MAX_PARTS, type Range } from '../ranges.ts';

export interface PngChunk extends Range {
  readonly type: string;
  readonly dataStart: number;
  readonly dataEnd: number;
}

export interface PngChunkList {
  readonly chunks: readonly PngChunk[];
  /** Whether the end of the image was reached. */
  readonly complete: boolean;
}

export const PNG_SIGNATURE_BYTES = 8;
const PNG_SIGNATURE = '\x89PNG\r\n\x1a\n';
const LENGTH_AND_TYPE_BYTES = 8;
const CHECKSUM_BYTES = 4;

export const isPngSignature = (bytes: Uint8Array): boolean => textAt(bytes, 0, PNG_SIGNATURE_BYTES) === PNG_SIGNATURE;

/** The chunks up to the end of the image, or of a truncated file. Undefined if it isn't a PNG. */
export function listPngChunks(bytes: Uint8Array): PngChunkList | undefined {
  if (bytes.length < 16 || !isPngSignature(bytes)) return undefined;
  const view = viewOf(bytes);
  const chunks: PngChunk[] = [];
  let start = PNG_SIGNATURE_BYTES;
  while (start + LENGTH_AND_TYPE_BYTES <= bytes.length && chunks.length < MAX_PARTS) {
    const dataStart = start + LENGTH_AND_TYPE_BYTES;
    const dataEnd = dataStart + view.getUint32(start);
    const end = dataEnd + CHECKSUM_BYTES;
    if (end > bytes.length) break;
    const type = textAt(bytes, start + 4, 4);
    chunks.push({ type, start, dataStart, dataEnd, end });
    if (type === 'IEND') return { chunks, complete: true };
    start = end;
  }
  return { chunks, complete: false };
}
