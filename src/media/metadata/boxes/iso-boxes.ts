// The boxes of MP4, MOV and HEIF files (ISO/IEC 14496-12).
import { textAt, textBytes, viewOf } from '../bytes.ts';
import type { Range } from '../ranges.ts';

export interface IsoBox extends Range {
  readonly type: string;
  /** Start of its content. */
  readonly body: number;
}

/** The longest possible header. */
export const BOX_HEADER_BYTES = 16;

/**
 * Reads the box at `offset` of the bytes, which begin at `base` in their file. Undefined if it doesn't end before
 * `limit` in the file.
 */
export function readIsoBox(bytes: Uint8Array, offset: number, limit: number, base = 0): IsoBox | undefined {
  if (offset + 8 > bytes.length) return undefined;
  const view = viewOf(bytes);
  const start = base + offset;
  const shortSize = view.getUint32(offset);
  if (shortSize === 1 && offset + 16 > bytes.length) return undefined;
  const headerBytes = shortSize === 1 ? 16 : 8;
  const size = shortSize === 1 ? Number(view.getBigUint64(offset + 8)) : shortSize || limit - start;
  const end = start + size;
  if (size < headerBytes || end > limit) return undefined;
  return { type: textAt(bytes, offset + 4, 4), start, body: start + headerBytes, end };
}

/** Reads the boxes that fill the range. Throws a `RangeError` if they don't. */
export function parseIsoBoxes(bytes: Uint8Array, from: number, to: number): readonly IsoBox[] {
  const boxes: IsoBox[] = [];
  for (let at = from; at !== to;) {
    const box = readIsoBox(bytes, at, to);
    if (!box) throw new RangeError('a box does not fit');
    boxes.push(box);
    at = box.end;
  }
  return boxes;
}

export const findChildBox = (bytes: Uint8Array, { body, end }: IsoBox, type: string): IsoBox | undefined =>
  parseIsoBoxes(bytes, body, end).find((box) => box.type === type);

/** Turns a box into free space of the same length. */
export function blankBoxInPlace(bytes: Uint8Array, { start, body, end }: IsoBox): void {
  bytes.set(textBytes('free'), start + 4);
  bytes.fill(0, body, end);
}
