// The elements of WebM and Matroska files (EBML, RFC 8794).
import type { Range } from '../ranges.ts';

export interface EbmlElement extends Range {
  readonly id: number;
  /** Where its content begins. */
  readonly body: number;
  /**
   * Whether its length is told. Live recordings leave it open for the two that hold everything else; `end` is `limit`
   * then.
   */
  readonly isSized: boolean;
}

const VOID = 0xec;

/** The element that begins at `offset` of the bytes; these begin at `base` of their file. It may end behind `limit`. */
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

/** A number that tells its own length by its first bits. */
export function readVint(bytes: Uint8Array, offset: number): number {
  const length = vintLength(bytes[offset]);
  let value = (bytes[offset] ?? 0) & (0xff >> length);
  for (let at = offset + 1; at < offset + length; at++) value = value * 256 + (bytes[at] ?? 0);
  return value;
}

/** The elements that fill the range; throws a `RangeError` when they don't. */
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

/** The head of an empty element that takes the place of another one; zeros follow up to its end. */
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

/** 9 for what begins no number. */
const vintLength = (first: number | undefined): number => (first ? Math.clz32(first) - 23 : 9);
