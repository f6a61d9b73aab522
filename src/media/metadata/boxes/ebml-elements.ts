// The elements of WebM and Matroska files (EBML, RFC 8794).
import type { Range } from '../ranges.ts';

export interface EbmlElement extends Range {
  readonly id: number;
  /** Start of its content. */
  readonly body: number;
  /**
   * Whether it states its length. Live recordings leave it open for the two outermost elements; then `end` is `limit`.
   */
  readonly isSized: boolean;
}

const VOID = 0xec;

/** Reads the element at `offset` of the bytes, which begin at `base` in their file. It may end after `limit`. */
export function readEbmlElement(bytes: Uint8Array, offset: number, limit: number, base = 0): EbmlElement | undefined {
  const idBytes = vintLength(bytes[offset]);
  const sizeBytes = vintLength(bytes[offset + idBytes]);
  const bodyOffset = offset + idBytes + sizeBytes;
  if (idBytes > 4 || sizeBytes > 8 || bodyOffset > bytes.length) return undefined;
  let id = 0;
  for (let at = offset; at < offset + idBytes; at++) id = id * 256 + bytes[at]!;
  const size = readVint(bytes, offset + idBytes);
  const isSized = size !== 2 ** (7 * sizeBytes) - 1;
  const body = base + bodyOffset;
  return { id, start: base + offset, body, end: isSized ? body + size : limit, isSized };
}

/** Reads a number whose first bits tell its length. */
export function readVint(bytes: Uint8Array, offset: number): number {
  const length = vintLength(bytes[offset]);
  let value = (bytes[offset] ?? 0) & (0xff >> length);
  for (let at = offset + 1; at < offset + length; at++) value = value * 256 + (bytes[at] ?? 0);
  return value;
}

/** Reads the elements that fill the range. Throws a `RangeError` if they don't. */
export function parseEbmlElements(bytes: Uint8Array, from: number, to: number): readonly EbmlElement[] {
  const elements: EbmlElement[] = [];
  for (let at = from; at < to;) {
    const element = readEbmlElement(bytes, at, to);
    if (!element?.isSized || element.end > to) throw new RangeError('an element does not fit');
    elements.push(element);
    at = element.end;
  }
  return elements;
}

/** The header of an empty element that replaces another one. The rest of it has to be zeros. */
export function voidHeader({ start, end }: Range): Uint8Array<ArrayBuffer> {
  const length = end - start;
  if (length - 2 < 127) return Uint8Array.of(VOID, 0x80 | (length - 2));
  const header = new Uint8Array(9);
  header.set([VOID, 1]);
  for (let at = 8, rest = length - 9; at > 1; at--, rest = Math.floor(rest / 256)) header[at] = rest % 256;
  return header;
}

export function blankElement(bytes: Uint8Array, element: Range): void {
  bytes.fill(0, element.start, element.end);
  bytes.set(voidHeader(element), element.start);
}

/** 9 if the byte can't begin a number. */
const vintLength = (first: number | undefined): number => (first ? Math.clz32(first) - 23 : 9);
