// The boxes of MP4, MOV and HEIF files (ISO/IEC 14496-12).
import { textAt, textBytes, viewOf } from '../bytes.ts';
import type { Range } from '../ranges.ts';

export interface IsoBox extends Range {
  readonly type: string;
  /** Where its content begins. */
  readonly body: number;
}

/** No header is longer. */
export const BOX_HEADER_BYTES = 16;

/**
 * The box that begins at `offset` of the bytes; these begin at `base` of their file, and the box must end before
 * `limit` of it. Nothing when it doesn't.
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

/** The boxes that fill the range; throws a `RangeError` when they don't. */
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

/** Makes free space of a box, as long as it was. */
export function blankBoxInPlace(bytes: Uint8Array, { start, body, end }: IsoBox): void {
  bytes.set(textBytes('free'), start + 4);
  bytes.fill(0, body, end);
}
