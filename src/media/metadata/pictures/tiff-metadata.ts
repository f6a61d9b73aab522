// TIFF, and the raw camera formats that are based on it. They refer to absolute positions, so metadata is overwritten
// in place.
import { readSafely, textAt, viewOf } from '../bytes.ts';
import { gapsBetween, type Range } from '../ranges.ts';
import { cleanIccProfile } from './icc-profile.ts';
import { blankEmbeddedJpegs } from './jpeg-metadata.ts';

const MAX_DIRECTORIES = 64;
/** Number of strips or tiles. A large raw file has some ten thousand. */
const MAX_PICTURE_PARTS = 1_000_000;
const ENTRY_BYTES = 12;

/** By the type's number. Unknown types count as one byte. */
const TYPE_BYTES: readonly number[] = [1, 1, 1, 2, 4, 8, 1, 1, 2, 4, 8, 4, 8, 4];
const SHORT = 3;
const OFFSET_TYPES: ReadonlySet<number> = new Set([SHORT, 4, 13]);
const NUMBER_TYPES: ReadonlySet<number> = new Set([3, 4, 5, 8, 9, 10, 11, 12, 13]);

const SUB_DIRECTORIES = 330;
const COLOUR_PROFILE = 34_675;
const OLD_JPEG_TABLES: ReadonlySet<number> = new Set([519, 520, 521]);
/** The tags with the positions of image data (strips, tiles, a small JPEG), each with the tag of the lengths. */
const PICTURE_DATA = [
  [273, 279],
  [324, 325],
  [513, 514],
] as const;

/**
 * Names, dates and locations are texts or raw bytes. Of these types, an image needs only tables for JPEG, for colours
 * and for DNG.
 */
const KEPT_BYTES: ReadonlySet<number> = new Set([
  347, 33_422, 34_675, 50_706, 50_707, 50_710, 51_008, 51_009, 51_022, 52_525, 52_544,
]);

/** Numbers that are metadata: IPTC, number and lens of the shot, and the location on a map (GeoTIFF). */
const TELLING_NUMBERS: ReadonlySet<number> = new Set([
  33_723, 34_377, 37_393, 42_034, 33_550, 33_922, 34_264, 34_735, 34_736,
]);

interface Tiff {
  readonly view: DataView;
  readonly isLittle: boolean;
}

/** The range is that of the value, which is inside the entry if it has at most four bytes. */
interface Entry extends Range {
  readonly tag: number;
  readonly type: number;
  readonly count: number;
}

export const isTiff = (bytes: Uint8Array): boolean => ['II*\0', 'MM\0*'].includes(textAt(bytes, 0, 4));

/**
 * Overwrites everything that the image doesn't need: texts, EXIF data, locations, notes of the manufacturer, and all
 * bytes between or after the known parts. Returns false if the file is inconsistent, and may have changed parts of it
 * by then.
 */
export const stripTiffMetadata = (bytes: Uint8Array): boolean => readSafely(() => blankTiff(bytes), false);

function blankTiff(bytes: Uint8Array): boolean {
  const tiff: Tiff = { view: viewOf(bytes), isLittle: bytes[0] === 0x49 };
  const kept: Range[] = [{ start: 0, end: 8 }];
  const pictures: Range[] = [];
  const directories = [readLong(tiff, 4)];
  const visited = new Set<number>();
  for (const directory of directories) {
    if (visited.has(directory) || visited.size >= MAX_DIRECTORIES) return false;
    visited.add(directory);
    const entries = readEntries(tiff, directory);
    const entriesEnd = directory + 2 + entries.length * ENTRY_BYTES;
    directories.push(...subDirectories(tiff, entries));
    const next = readLong(tiff, entriesEnd);
    if (next !== 0) directories.push(next);

    kept.push({ start: directory, end: entriesEnd + 4 });
    addPictures(tiff, entries, pictures);
    for (const entry of entries) {
      if (entry.end > bytes.length || OLD_JPEG_TABLES.has(entry.tag)) return false;
      const value = bytes.subarray(entry.start, entry.end);
      if (isKept(entry)) kept.push(entry);
      else if (value.length <= 4) value.fill(0);
      if (entry.tag === COLOUR_PROFILE) value.set(cleanIccProfile(value) ?? new Uint8Array(value.length));
    }
  }
  blankEmbeddedJpegs(bytes, pictures);
  for (const gap of gapsBetween([...kept, ...pictures], 0, bytes.length)) bytes.fill(0, gap.start, gap.end);
  return true;
}

const isKept = ({ tag, type }: Entry): boolean =>
  KEPT_BYTES.has(tag) || (NUMBER_TYPES.has(type) && !TELLING_NUMBERS.has(tag));

const readLong = ({ view, isLittle }: Tiff, at: number): number => view.getUint32(at, isLittle);

function readEntries({ view, isLittle }: Tiff, directory: number): Entry[] {
  return Array.from({ length: view.getUint16(directory, isLittle) }, (_, index) => {
    const at = directory + 2 + index * ENTRY_BYTES;
    const type = view.getUint16(at + 2, isLittle);
    const count = view.getUint32(at + 4, isLittle);
    const length = count * (TYPE_BYTES[type] ?? 1);
    const start = length > 4 ? view.getUint32(at + 8, isLittle) : at + 8;
    return { tag: view.getUint16(at, isLittle), type, count, start, end: start + length };
  });
}

/** Offsets or lengths. Empty without an entry. */
function readNumbers({ view, isLittle }: Tiff, entry: Entry | undefined, limit: number): number[] {
  if (!entry) return [];
  const { type, count, start } = entry;
  if (!OFFSET_TYPES.has(type) || count > limit) throw new RangeError('no offsets');
  return Array.from({ length: count }, (_, index) =>
    type === SHORT ? view.getUint16(start + index * 2, isLittle) : view.getUint32(start + index * 4, isLittle),
  );
}

const subDirectories = (tiff: Tiff, entries: readonly Entry[]): number[] =>
  readNumbers(tiff, findEntry(entries, SUB_DIRECTORIES), MAX_DIRECTORIES).filter((offset) => offset !== 0);

function addPictures(tiff: Tiff, entries: readonly Entry[], pictures: Range[]): void {
  for (const [offsetsTag, lengthsTag] of PICTURE_DATA) {
    const offsets = readNumbers(tiff, findEntry(entries, offsetsTag), MAX_PICTURE_PARTS);
    const lengths = readNumbers(tiff, findEntry(entries, lengthsTag), MAX_PICTURE_PARTS);
    if (offsets.length !== lengths.length) throw new RangeError('a picture of unknown length');
    for (const [index, start] of offsets.entries()) {
      const end = start + lengths[index]!;
      if (end > tiff.view.byteLength) throw new RangeError('a picture beyond the end');
      pictures.push({ start, end });
    }
  }
}

const findEntry = (entries: readonly Entry[], tag: number): Entry | undefined =>
  entries.find((entry) => entry.tag === tag);
