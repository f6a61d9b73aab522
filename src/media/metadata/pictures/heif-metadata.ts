// HEIF and AVIF pictures (ISO/IEC 23008-12). Nothing may move in them, so what tells something is overwritten.
import { blankBoxInPlace, type IsoBox, parseIsoBoxes } from '../boxes/iso-boxes.ts';
import { cleanColourBox, cleanMovieBox, unplayedRanges } from '../boxes/movie-metadata.ts';
import { readSafely, textAt, textBytes, viewOf, wordSet } from '../bytes.ts';
import type { Range } from '../ranges.ts';
import { blankEmbeddedJpegs } from './jpeg-metadata.ts';

const BRANDS = wordSet('mif1 msf1 heic heix heim heis hevc hevx avif avis');

/** Coded pictures, and those that are put together from others. EXIF, XMP and all else are items of other kinds. */
const PICTURE_ITEMS = wordSet('hvc1 hev1 lhv1 av01 avc1 vvc1 jpeg j2k1 unci grid iovl iden tmap');

const KEPT_BOXES = wordSet('ftyp meta mdat moov');
const KEPT_META = wordSet('hdlr pitm iinf iloc iprp iref idat dinf grpl');

/** How to decode, turn and crop a picture. Others hold titles, dates and where the camera stood. */
const KEPT_PROPERTIES = wordSet(
  'hvcC lhvC av1C avcC vvcC jpgC uncC cmpd ispe pixi colr pasp auxC irot imir clap rloc lsel a1op a1lx ' +
    'oinf tols clli mdcv cclv amve ndwt',
);

export function isHeifBrand(bytes: Uint8Array): boolean {
  if (bytes.length < 12 || textAt(bytes, 4, 4) !== 'ftyp') return false;
  const end = Math.min(viewOf(bytes).getUint32(0), bytes.length);
  for (let at = 8; at + 4 <= end; at += 4) if (at !== 12 && BRANDS.has(textAt(bytes, at, 4))) return true;
  return false;
}

/** Overwrites all that is no picture. False when the file does not add up; it may be half done then. */
export const stripHeifMetadata = (bytes: Uint8Array): boolean => readSafely(() => blankHeif(bytes), false);

function blankHeif(bytes: Uint8Array): boolean {
  const boxes = parseIsoBoxes(bytes, 0, bytes.length);
  const meta = boxes.find(({ type }) => type === 'meta');
  if (!meta) return false;
  const parts = new Map(parseIsoBoxes(bytes, meta.body + 4, meta.end).map((box) => [box.type, box]));
  const items = parts.get('iinf');
  const locations = parts.get('iloc');
  if (!items || !locations) return false;
  const idat = parts.get('idat');
  const pictures = readLocations(bytes, locations, keepPictureItems(bytes, items), idat);
  blankEmbeddedJpegs(bytes, pictures);

  const moov = boxes.find(({ type }) => type === 'moov');
  const movie = moov && cleanMovieBox(bytes, moov);
  const shown = {
    playedRanges: [...pictures, ...(movie?.playedRanges ?? [])],
    droppedRanges: movie?.droppedRanges ?? [],
  };
  const mediaData = boxes.filter(({ type }) => type === 'mdat').map(({ body, end }) => ({ start: body, end }));
  if (idat) mediaData.push({ start: idat.body, end: idat.end });
  for (const { start, end } of unplayedRanges(shown, mediaData, bytes.length)) bytes.fill(0, start, end);

  for (const box of boxes) if (!KEPT_BOXES.has(box.type)) blankBoxInPlace(bytes, box);
  for (const box of parts.values()) {
    if (!KEPT_META.has(box.type)) blankBoxInPlace(bytes, box);
    else if (box.type === 'hdlr') bytes.fill(0, box.body + 12, box.end);
    else if (box.type === 'iprp') cleanProperties(bytes, box);
  }
  return true;
}

/**
 * The ids of the pictures in the list of items ("iinf"); all others lose their type. Throws a `RangeError` for lists
 * that no camera of today writes.
 */
function keepPictureItems(bytes: Uint8Array, items: IsoBox): ReadonlySet<number> {
  const view = viewOf(bytes);
  const countBytes = bytes[items.body] === 0 ? 2 : 4;
  const ids = new Set<number>();
  for (const { type, body } of parseIsoBoxes(bytes, items.body + 4 + countBytes, items.end)) {
    if (type !== 'infe') continue;
    const version = bytes[body]!;
    if (version < 2) throw new RangeError('items without a type');
    const id = version === 2 ? view.getUint16(body + 4) : view.getUint32(body + 4);
    // Between them stands how the item is protected.
    const typeAt = body + (version === 2 ? 8 : 10);
    if (PICTURE_ITEMS.has(textAt(bytes, typeAt, 4))) ids.add(id);
    // Some readers refuse a file with empty EXIF data; what they don't know they leave alone.
    else bytes.set(textBytes('free'), typeAt);
  }
  return ids;
}

/** Where the data of these items lies, by the table of locations ("iloc"). */
function readLocations(
  bytes: Uint8Array,
  locations: IsoBox,
  ids: ReadonlySet<number>,
  idat: IsoBox | undefined,
): readonly Range[] {
  const view = viewOf(bytes);
  const version = bytes[locations.body]!;
  let at = locations.body + 4;
  const read = (size: number): number => {
    at += size;
    if (at > locations.end) throw new RangeError('the locations are too long');
    if (size === 0) return 0;
    if (size === 2) return view.getUint16(at - 2);
    if (size === 4) return view.getUint32(at - 4);
    if (size !== 8) throw new RangeError('unknown size of a number');
    return Number(view.getBigUint64(at - 8));
  };
  const sizes = read(2);
  const [offsetBytes, lengthBytes, baseBytes] = [sizes >> 12, (sizes >> 8) & 15, (sizes >> 4) & 15];
  const indexBytes = version === 0 ? 0 : sizes & 15;
  const idBytes = version === 2 ? 4 : 2;

  const ranges: Range[] = [];
  for (let items = read(idBytes); items > 0; items--) {
    const isPicture = ids.has(read(idBytes));
    const method = version === 0 ? 0 : read(2) & 15;
    read(2); // In which file: always this one.
    const base = read(baseBytes);
    const extents = read(2);
    if (!isPicture) {
      at += extents * (indexBytes + offsetBytes + lengthBytes);
      continue;
    }
    const [from, limit] = method === 1 && idat ? [idat.body, idat.end] : [0, bytes.length];
    if (method > 1 || (method === 1 && !idat)) throw new RangeError('a picture lies where nobody puts it');
    for (let extent = 0; extent < extents; extent++) {
      read(indexBytes);
      const start = from + base + read(offsetBytes);
      const end = start + read(lengthBytes);
      if (end === start || end > limit) throw new RangeError('a picture can not be found');
      ranges.push({ start, end });
    }
  }
  return ranges;
}

function cleanProperties(bytes: Uint8Array, { body, end }: IsoBox): void {
  const container = parseIsoBoxes(bytes, body, end).find(({ type }) => type === 'ipco');
  if (!container) return;
  for (const property of parseIsoBoxes(bytes, container.body, container.end)) {
    if (property.type === 'colr') cleanColourBox(bytes, property);
    // They are known by their place in the list, so each stays where it is; after its version it is empty.
    else if (!KEPT_PROPERTIES.has(property.type))
      bytes.fill(0, Math.min(property.body + 4, property.end), property.end);
  }
}
