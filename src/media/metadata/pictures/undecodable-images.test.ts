import { expect, test } from 'vitest';
import {
  big,
  box,
  damaged,
  exifData,
  fullBox,
  iccProfile,
  join,
  jpegSegment,
  little,
  type Part,
  secret,
  secretsIn,
  TiffBuilder,
  type TiffEntry,
  tiffLong,
  tiffText,
  zeros,
} from '../media-files.fixture.ts';
import { sniffCameraImageMime, stripUndecodableImage } from './undecodable-images.ts';

const text = (bytes: Uint8Array) => new TextDecoder('latin1').decode(bytes);

async function strip(bytes: Uint8Array<ArrayBuffer>) {
  const stripped = await stripUndecodableImage(new File([bytes], 'photo.dng', { lastModified: 7 }));
  return stripped && new Uint8Array(await stripped.arrayBuffer());
}

const preview = join(
  [0xff, 0xd8],
  jpegSegment(0xe1, 'Exif\0\0', exifData(1, 'preview')),
  jpegSegment(0xda, 'HEAD'),
  'PREVIEW',
  [0xff, 0xd9],
  secret('behind-preview'),
);

/** A directory whose image consists of one strip. */
const strips = (start: number, length: number): TiffEntry[] => [tiffLong(273, start), tiffLong(279, length)];

function rawFile() {
  const tiff = new TiffBuilder();
  const pixels = tiff.add('PIXELS');
  tiff.add(secret('between'));
  const raw = tiff.addDirectory([
    tiffText(271, secret('make-of-raw')),
    [50_721, 10, 1, 'MATRIX__'],
    [50_740, 1, 20, secret('private-data-')],
    ...strips(pixels, 6),
  ]);
  const exif = tiff.addDirectory([
    tiffText(36_867, secret('time')),
    tiffText(42_033, secret('serial-number')),
    [37_500, 7, 24, secret('notes-of-the-maker')],
  ]);
  const gps = tiff.addDirectory([tiffText(29, secret('gps'))]);
  const previewAt = tiff.add(preview);
  const small = tiff.addDirectory([tiffLong(513, previewAt), tiffLong(514, preview.length)]);
  const profile = iccProfile('tiff');
  return join(
    tiff.file(
      tiff.addDirectory(
        [
          tiffText(272, secret('model')),
          tiffText(306, 'SECR'),
          [700, 1, 10, secret('xmp')],
          [33_723, 4, 3, secret('iptc')],
          [34_736, 12, 2, secret('geo-tiff')],
          tiffLong(330, raw),
          tiffLong(34_665, exif),
          [34_675, 7, profile.length, profile],
          tiffLong(34_853, gps),
        ],
        small,
      ),
    ),
    secret('tail'),
  );
}

test('a raw file without its metadata keeps its images and colour data', async () => {
  const file = rawFile();
  const stripped = (await strip(file))!;
  expect(stripped.length).toBe(file.length);
  expect(secretsIn(stripped)).toEqual([]);
  expect(text(stripped).match(/PIXELS|MATRIX__|PREVIEW|CURVE/g)).toEqual(['PIXELS', 'MATRIX__', 'PREVIEW', 'CURVE']);
});

const tiffWith = (...entries: readonly TiffEntry[]) => {
  const tiff = new TiffBuilder();
  return tiff.file(tiff.addDirectory(entries));
};

test.each([
  ['a TIFF whose directory refers to itself', new TiffBuilder().file(8), join(little(0, 2), little(8))],
  ['a text beyond the end of the file', tiffWith([271, 2, 9_999, '....']), ''],
  ['an image strip beyond the end of the file', tiffWith(...strips(9_999, 6)), ''],
  ['an image strip without a length', tiffWith(tiffLong(273, 8)), ''],
  ['more sub-directories than fit into the file', tiffWith([330, 4, 4_000_000_000, little(8)]), ''],
  ['another raw format', join('IIRO', zeros(20)), ''],
])('stripUndecodableImage rejects %s', async (_, start, rest) =>
  expect(await strip(join(start, rest))).toBeUndefined(),
);

const item = (id: number, type: string, ...rest: readonly Part[]) =>
  fullBox('infe', 2, big(id, 2), [0, 0], type, [0], ...rest);

/** Offsets and lengths have four bytes. */
const location = (id: number, method: number, start: number, length: number) =>
  join(big(id, 2), big(method, 2), [0, 0], big(1, 2), big(start), big(length));

function heif({ infeVersion = 2 } = {}) {
  const parts = ['PIXELS', preview, secret('exif'), secret('behind-exif')].map((part) => join(part));
  const ftyp = box('ftyp', 'heic', zeros(4), 'mif1');
  const starts = parts.map((_, index) => ftyp.length + 8 + join(...parts.slice(0, index)).length);
  const items = [
    item(1, 'hvc1'),
    item(2, 'jpeg'),
    item(3, 'Exif'),
    item(4, 'mime', 'application/rdf+xml\0'),
    item(5, 'grid'),
  ];
  items[0]![8] = infeVersion;
  return join(
    ftyp,
    box('mdat', ...parts),
    fullBox(
      'meta',
      0,
      fullBox('hdlr', 0, zeros(4), 'pict', zeros(12), secret('handler')),
      fullBox('iinf', 0, big(items.length, 2), ...items),
      fullBox(
        ...(['iloc', 1, [0x44, 0], big(5, 2)] as const),
        ...[0, 1, 2].map((index) => location(index + 1, 0, starts[index]!, parts[index]!.length)),
        location(4, 1, 4, 10),
        location(5, 1, 0, 4),
      ),
      box(
        'iprp',
        box(
          'ipco',
          fullBox('ispe', 0, 'SIZE'),
          fullBox('udes', 0, secret('title')),
          box('colr', 'prof', iccProfile('heif')),
        ),
      ),
      box('idat', 'GRID', secret('xmp')),
      box('uuid', secret('uuid-in-meta')),
    ),
    box('mpvd', secret('film')),
  );
}

test('a HEIF file without its metadata keeps its images', async () => {
  const file = heif();
  const stripped = (await strip(file))!;
  expect(stripped.length).toBe(file.length);
  expect(secretsIn(stripped)).toEqual([]);
  expect(text(stripped).match(/PIXELS|PREVIEW|SIZE|CURVE|GRID/g)).toEqual([
    'PIXELS',
    'PREVIEW',
    'SIZE',
    'CURVE',
    'GRID',
  ]);
});

test.each([
  ['whose items have no type', heif({ infeVersion: 1 })],
  ['that is truncated', heif().slice(0, -3)],
  ['without an index', join(box('ftyp', 'heic', zeros(4)), box('mdat', 'PIXELS'))],
])('stripUndecodableImage rejects a HEIF file %s', async (_, file) => expect(await strip(file)).toBeUndefined());

test.each([
  ['raw', rawFile()],
  ['HEIF', heif()],
])('a damaged %s file is cleaned or rejected', async (_, file) => {
  for (const bytes of damaged(file)) expect([undefined, bytes.length]).toContain((await strip(bytes))?.length);
});

test.each([
  ['\xff\xd8\xff', 'image/jpeg'],
  ['MM\0*', 'image/tiff'],
  ['IIU\0', 'image/x-raw'],
  ['\0\0\0\x18ftypcrx ', 'image/x-canon-cr3'],
  ['\0\0\0\x14ftypXXXX\0\0\0\0heix', 'image/heif'],
  ['\0\0\0\x10ftypXXXXheix', undefined], // This is the version, not a brand.
])('sniffCameraImageMime for a file that starts with %j: %s', (start, mime) =>
  expect(sniffCameraImageMime(join(start))).toBe(mime),
);
