// HEIF and AVIF images (ISO/IEC 23008-12). They refer to absolute positions, so metadata is overwritten in place.
import { blankBoxInPlace, type IsoBox, parseIsoBoxes } from '../boxes/iso-boxes.ts';
import { cleanColourBox, cleanMovieBox, unplayedRanges } from '../boxes/movie-metadata.ts';
import { readSafely, textAt, textBytes, viewOf, wordSet } from '../bytes.ts';
import type { Range } from '../ranges.ts';
import { blankEmbeddedJpegs } from './jpeg-metadata.ts';

const BRANDS = wordSet('mif1 msf1 heic heix heim heis hevc hevx avif avis');

/** Encoded images, and those that are composed of others. EXIF, XMP and all other data have different item types. */
const PICTURE_ITEMS = wordSet('hvc1 hev1 lhv1 av01 avc1 vvc1 jpeg j2k1 unci grid iovl iden tmap');

const KEPT_BOXES = wordSet('ftyp meta mdat moov');
const KEPT_META = wordSet('hdlr pitm iinf iloc iprp iref idat dinf grpl');

/** How to decode, rotate and crop an image. Other properties contain titles, dates and camera positions. */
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

/**
 * Overwrites everything except the images. Returns false if the file is inconsistent, and may have changed parts of it
 * by then.
 */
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
 * The ids of the images in the item list ("iinf"). All other items lose their type. Throws a `RangeError` for old
 * versions of the list, which today's cameras don't write.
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
    // The protection of the item is stated between id and type.
    const typeAt = body + (version === 2 ? 8 : 10);
    if (PICTURE_ITEMS.has(textAt(bytes, typeAt, 4))) ids.add(id);
    // Some readers reject a file with empty EXIF data, but ignore unknown types.
    else bytes.set(textBytes('free'), typeAt);
  }
  return ids;
}

/** The positions of these items' data, according to the location table ("iloc"). */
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
    read(2); // The file that contains it, which is always this one.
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
    // Properties are identified by their place in the list, so each one stays in place, but is emptied after its
    // version.
    else if (!KEPT_PROPERTIES.has(property.type))
      bytes.fill(0, Math.min(property.body + 4, property.end), property.end);
  }
}
