// Builds small media files for tests. `secret` marks data that has to be removed.
import { base64ToBytes } from '#src/core/base64.ts';
import { type Bytes, joinBytes, textBytes } from './bytes.ts';

export const secret = (place: string): string => `SECRET-${place}`;

export const secretsIn = (bytes: Uint8Array): string[] =>
  new TextDecoder('latin1').decode(bytes).match(/SECR[\w-]*/g) ?? [];

/** The file with each of its bytes changed in turn, and truncated in many places. */
export function* damaged(file: Uint8Array): Generator<Bytes> {
  for (let at = 0; at < file.length; at++) {
    yield Uint8Array.from(file).fill(at % 2 ? 0xff : 0, at, at + 1);
    if (at % 4 === 0) yield file.slice(0, at);
  }
}

export type Part = string | readonly number[] | Uint8Array;

export const join = (...parts: readonly Part[]): Bytes =>
  joinBytes(parts.map((part) => (typeof part === 'string' ? textBytes(part) : Uint8Array.from(part))));

export const big = (value: number, bytes = 4): number[] =>
  Array.from({ length: bytes }, (_, index) => Math.floor(value / 256 ** (bytes - 1 - index)) % 256);

export const little = (value: number, bytes = 4): number[] => big(value, bytes).toReversed();

export const zeros = (length: number): Bytes => new Uint8Array(length);

export function jpegSegment(marker: number, ...data: readonly Part[]): Bytes {
  const content = join(...data);
  return join([0xff, marker], big(content.length + 2, 2), content);
}

/** The checksum is invalid, which only matters to decoders. */
export function pngChunk(type: string, ...data: readonly Part[]): Bytes {
  const content = join(...data);
  return join(big(content.length), type, content, 'csum');
}

export function riffChunk(type: string, ...data: readonly Part[]): Bytes {
  const content = join(...data);
  return join(type, little(content.length), content, zeros(content.length % 2));
}

export const webpFile = (...chunks: readonly Part[]): Bytes =>
  join('RIFF', little(join(...chunks).length + 4), 'WEBP', ...chunks);

export function box(type: string, ...content: readonly Part[]): Bytes {
  const body = join(...content);
  return join(big(body.length + 8), type, body);
}

/** A box with a version and without flags. */
export const fullBox = (type: string, version: number, ...content: readonly Part[]): Bytes =>
  box(type, [version, 0, 0, 0], ...content);

/** The length is written with four bytes. */
export function element(id: number, ...content: readonly Part[]): Bytes {
  const body = join(...content);
  const idBytes = id > 0xffffff ? 4 : id > 0xffff ? 3 : id > 0xff ? 2 : 1;
  return join(big(id, idBytes), big(0x10000000 + body.length), body);
}

export type TiffEntry = readonly [tag: number, type: number, count: number, value: Part];

const TIFF_TYPE_OF_TEXT = 2;
const TIFF_TYPE_OF_LONG = 4;

export const tiffText = (tag: number, text: string): TiffEntry => [tag, TIFF_TYPE_OF_TEXT, text.length, text];
export const tiffLong = (tag: number, value: number): TiffEntry => [tag, TIFF_TYPE_OF_LONG, 1, little(value)];

/** A little-endian TIFF file. New data is appended. */
export class TiffBuilder {
  private bytes = join('II*\0', zeros(4));

  /** Returns its position. */
  add(...data: readonly Part[]): number {
    const start = this.bytes.length;
    this.bytes = join(this.bytes, ...data);
    return start;
  }

  addDirectory(entries: readonly TiffEntry[], next = 0): number {
    const fields = entries.map(([tag, type, count, value]) => {
      const data = join(value);
      const inline = data.length > 4 ? little(this.add(data)) : join(data, zeros(4 - data.length));
      return join(little(tag, 2), little(type, 2), little(count), inline);
    });
    return this.add(little(entries.length, 2), ...fields, little(next));
  }

  file(firstDirectory: number): Bytes {
    const file = this.bytes.slice();
    file.set(little(firstDirectory), 4);
    return file;
  }
}

/** EXIF data like that of cameras, with the image's orientation. */
export function exifData(orientation: number, place: string): Bytes {
  const tiff = new TiffBuilder();
  const gps = tiff.addDirectory([tiffText(29, secret(`${place}-gps`))]);
  return tiff.file(
    tiff.addDirectory([
      tiffText(271, secret(`${place}-make`)),
      [274, 3, 1, little(orientation, 2)],
      tiffLong(34_853, gps),
    ]),
  );
}

/** A colour profile that contains the name of a screen. Its curve is the text "CURVE". */
export function iccProfile(place: string): Bytes {
  const tags: [name: string, content: Bytes][] = [
    ['desc', join('mluc', zeros(4), big(1), big(12), 'enUS', secret(`${place}-screen`))],
    ['rTRC', join('curv', zeros(4), 'CURVE')],
    ['MMOD', join('mmod', zeros(4), secret(`${place}-serial`))],
  ];
  let start = 132 + tags.length * 12;
  const table = tags.map(([name, { length }]) => {
    start += length;
    return join(name, big(start - length), big(length));
  });
  const body = join(big(tags.length), ...table, ...tags.map(([, content]) => content));
  // The creation date in twelve bytes, then the creator and the model.
  const header = [big(128 + body.length), zeros(20), secret('day'), zeros(2), 'acsp', zeros(8), secret('m'), zeros(72)];
  return join(...header, body);
}

export interface TrackFixture {
  readonly handler: string;
  /** The complete description of its samples. */
  readonly entry: Part;
  /** Positions of its chunks in the file, each with the sizes of its samples. */
  readonly chunks: readonly { readonly start: number; readonly sizes: readonly number[] }[];
  /** Boxes after the others. */
  readonly notes?: readonly Part[];
}

const MATRIX = join(big(0x10000), zeros(12), big(0x10000), zeros(12), big(0x40000000));
/** Dates of creation and modification. */
const TIMES = secret('t');

/** A movie of 64 × 64 pixels, with 1000 time units per second and 100 units per sample. */
export const moov = (tracks: readonly TrackFixture[], ...notes: readonly Part[]): Bytes =>
  box(
    'moov',
    fullBox(
      'mvhd',
      0,
      TIMES,
      big(1_000),
      big(duration(tracks[0]!)),
      big(0x10000),
      [1, 0],
      zeros(10),
      MATRIX,
      zeros(24),
      big(9),
    ),
    ...tracks.map(trak),
    ...notes,
  );

function trak(track: TrackFixture, index: number): Bytes {
  const { handler, entry, chunks, notes = [] } = track;
  const sizes = chunks.flatMap((chunk) => chunk.sizes);
  const time = big(duration(track));
  const side = big(64 * 0x10000);
  const table = box(
    'stbl',
    fullBox('stsd', 0, big(1), entry),
    fullBox('stts', 0, big(1), big(sizes.length), big(100)),
    fullBox(
      'stsc',
      0,
      big(chunks.length),
      ...chunks.flatMap((chunk, at) => [big(at + 1), big(chunk.sizes.length), big(1)]),
    ),
    fullBox('stsz', 0, big(0), big(sizes.length), ...sizes.map((size) => big(size))),
    fullBox('stco', 0, big(chunks.length), ...chunks.map(({ start }) => big(start))),
  );
  const media = box(
    'mdia',
    fullBox('mdhd', 0, TIMES, big(1_000), time, [0x55, 0xc4, 0, 0]),
    fullBox('hdlr', 0, zeros(4), handler, zeros(12), secret('handler'), [0]),
    box(
      'minf',
      handler === 'soun' ? fullBox('smhd', 0, zeros(4)) : fullBox('vmhd', 0, zeros(8)),
      box('dinf', fullBox('dref', 0, big(1), box('url ', [0, 0, 0, 1]))),
      table,
    ),
  );
  const shown = box('tkhd', [0, 0, 0, 3], TIMES, big(index + 1), zeros(4), time, zeros(16), MATRIX, side, side);
  return box('trak', shown, media, ...notes);
}

const duration = ({ chunks }: TrackFixture): number => chunks.flatMap(({ sizes }) => sizes).length * 100;

/** The description of a video, with the boxes of its codec. */
export const videoEntry = (codec: string, ...boxes: readonly Part[]): Bytes =>
  box(
    codec,
    zeros(6),
    [0, 1],
    zeros(4),
    'SECR',
    zeros(8),
    [0, 64, 0, 64, 0, 72, 0, 0, 0, 72, 0, 0],
    zeros(4),
    [0, 1],
    [14],
    secret('encoder'),
    zeros(17),
    [0, 24, 0xff, 0xff],
    ...boxes,
  );

/** A green image of 16 × 8 pixels, rotated, with secrets in its EXIF and XMP data. */
export const avifPhoto = (): Bytes =>
  base64ToBytes(
    [
      'AAAAIGZ0eXBhdmlmAAAAAGF2aWZtaWYxbWlhZk1BMUIAAAF+bWV0YQAAAAAAAAAhaGRscgAAAAAAAAAAcGljdAAAAAAAAAAAAAAAAAAAAAAO',
      'cGl0bQAAAAAAAQAAADppbG9jAAAAAEQAAAMAAQAAAAEAAAHgAAAAKgACAAAAAQAAAaYAAAAwAAMAAAABAAAB1gAAAAoAAABtaWluZgAAAAAA',
      'AwAAABppbmZlAgAAAAABAABhdjAxQ29sb3IAAAAAGWluZmUCAAAAAAIAAEV4aWZFeGlmAAAAACxpbmZlAgAAAAADAABtaW1lWE1QAGFwcGxp',
      'Y2F0aW9uL3JkZit4bWwAAAAAKGlyZWYAAAAAAAAADmNkc2MAAgABAAEAAAAOY2RzYwADAAEAAQAAAHRpcHJwAAAAVGlwY28AAAAUaXNwZQAA',
      'AAAAAAAQAAAACAAAABBwaXhpAAAAAAMICAgAAAAMYXYxQ4EADAAAAAATY29scm5jbHgAAQANAAaAAAAACWlyb3QDAAAAGGlwbWEAAAAAAAAA',
      'AQABBQECgwSFAAAAbG1kYXQAAAAGRXhpZgAATU0AKgAAAAgAAQEPAAIAAAAMAAAAGgAAAABTRUNSRVQtbWFrZQBTRUNSRVQteG1wEgAKCBgM',
      'v7RAQ0GhMhwZR4eGIYeeeeaCQADgI2ow14gz+r7Mqxiz2mVA',
    ].join(''),
  );
