import { sameBytes } from '../bytes.ts';
import { MAX_PARTS, type Range } from '../ranges.ts';

/** New content for a range of a file: these bytes, followed by zeros. */
export interface Patch extends Range {
  readonly bytes?: Uint8Array<ArrayBuffer>;
}

const ZEROS = new Uint8Array(2 ** 16);
const WINDOW_BYTES = 2 ** 18;

/**
 * Applies the patches, and removes everything after `end`. Returns the file itself if that changes nothing. Other parts
 * aren't read: the new file refers to the old one. Throws a `RangeError` if there are too many patches.
 */
export function patchFile(file: File, patches: readonly Patch[], end = file.size): File {
  if (patches.length === 0 && end === file.size) return file;
  if (patches.length > MAX_PARTS) throw new RangeError('too many patches');
  const parts: BlobPart[] = [];
  let at = 0;
  for (const patch of patches.toSorted((a, b) => a.start - b.start)) {
    if (patch.start > at) parts.push(file.slice(at, patch.start));
    if (patch.bytes) parts.push(patch.bytes);
    let zeros = patch.end - patch.start - (patch.bytes?.length ?? 0);
    for (; zeros > 0; zeros -= ZEROS.length) parts.push(ZEROS.subarray(0, zeros));
    at = patch.end;
  }
  if (at < end) parts.push(file.slice(at, end));
  return new File(parts, file.name, { type: file.type, lastModified: file.lastModified });
}

export type ReadFile = (start: number, length: number) => Promise<Uint8Array<ArrayBuffer>>;

/**
 * Reads a file from start to end in a few large steps. The returned bytes must not be changed, and there are fewer at
 * the end of the file.
 */
export function createFileReader(file: Blob): ReadFile {
  let from = 0;
  let window = new Uint8Array(0);
  return async (start, length) => {
    const end = Math.min(start + length, file.size);
    if (start < from || end > from + window.length) {
      window = await readRange(file, start, start + Math.max(length, WINDOW_BYTES));
      from = start;
    }
    return window.subarray(start - from, end - from);
  };
}

export const readRange = async (file: Blob, start: number, end: number): Promise<Uint8Array<ArrayBuffer>> =>
  new Uint8Array(await file.slice(start, end).arrayBuffer());

/** Index and header of a video are much smaller. */
const MAX_CLEANED_BYTES = 64 * 2 ** 20;

/** Cleans a range in memory, and adds a patch if that has changed anything. */
export async function cleanRange<Result>(
  read: ReadFile,
  { start, end }: Range,
  patches: Patch[],
  clean: (bytes: Uint8Array) => Result,
): Promise<Result> {
  if (end - start > MAX_CLEANED_BYTES) throw new RangeError('too large to be cleaned');
  const bytes = await read(start, end - start);
  const cleaned = bytes.slice();
  const result = clean(cleaned);
  if (!sameBytes(bytes, cleaned)) patches.push({ start, end, bytes: cleaned });
  return result;
}

/** Whether a range of the file contains only zeros. */
export async function isBlank(read: ReadFile, { start, end }: Range): Promise<boolean> {
  for (let at = start; at < end; at += WINDOW_BYTES) {
    const bytes = await read(at, Math.min(WINDOW_BYTES, end - at));
    if (bytes.some((byte) => byte !== 0)) return false;
  }
  return true;
}
