import { zlibSync } from 'fflate';
import { expect, test } from 'vitest';
import {
  big,
  damaged,
  exifData,
  iccProfile,
  join,
  jpegSegment,
  little,
  type Part,
  pngChunk,
  riffChunk,
  secret,
  secretsIn,
  webpFile,
  zeros,
} from '../media-files.fixture.ts';
import { hasImageMetadata, stripChunkMetadata } from './image-metadata.ts';
import { orientationApp1, stripJpegMetadata } from './jpeg-metadata.ts';

const JPEG_START = [0xff, 0xd8];
const JPEG_END = [0xff, 0xd9];
const jfif = (...smallPicture: readonly Part[]) =>
  jpegSegment(0xe0, 'JFIF\0', [1, 1, 0, 0, 72, 0, 72], smallPicture.length > 0 ? [5, 1] : [0, 0], ...smallPicture);
const tables = jpegSegment(0xdb, 'TABLES');
const scan = join(jpegSegment(0xda, 'HEAD'), 'PIXELS', [0xff, 0, 0xff, 0xd0], 'MORE');
const secondScan = join(jpegSegment(0xc4, 'TABLE'), jpegSegment(0xda, 'HEAD'), 'DETAILS');
const exif = (orientation: number, place: string) => jpegSegment(0xe1, 'Exif\0\0', exifData(orientation, place));
const adobe = jpegSegment(0xee, 'Adobe', zeros(7));

test('a JPEG without its metadata keeps its pixels, colour profile and orientation', () => {
  const profile = iccProfile('jpeg');
  const photo = join(
    JPEG_START,
    jfif(secret('thumbnail')),
    jpegSegment(0xe1, 'http://ns.adobe.com/xap/1.0/\0', secret('xmp')),
    exif(6, 'exif'),
    // The second half of the profile comes first.
    jpegSegment(0xe2, 'ICC_PROFILE\0', [2, 2], profile.subarray(150)),
    jpegSegment(0xe2, 'ICC_PROFILE\0', [1, 2], profile.subarray(0, 150)),
    jpegSegment(0xe2, 'MPF\0', secret('list-of-pictures')),
    jpegSegment(0xe0, 'AVI1', secret('other-app0')),
    jpegSegment(0xed, 'Photoshop 3.0\0', secret('iptc')),
    jpegSegment(0xee, 'Adobe', zeros(7), secret('behind-adobe')),
    jpegSegment(0xfe, secret('comment')),
    tables,
    scan,
    jpegSegment(0xfe, secret('comment-between-scans')),
    secondScan,
    JPEG_END,
    // Phones append a second image, a video and notes.
    join(JPEG_START, exif(1, 'second-picture'), tables, scan, JPEG_END),
    secret('film'),
  );
  const stripped = stripJpegMetadata(photo)!;
  expect(secretsIn(stripped)).toEqual([]);
  const text = new TextDecoder('latin1').decode(stripped);
  expect(text).toContain('CURVE');
  const withoutColours = stripJpegMetadata(
    join(JPEG_START, exif(6, 'exif'), jfif(), adobe, tables, scan, secondScan, JPEG_END),
  );
  expect(withoutColours).toEqual(
    join(JPEG_START, orientationApp1(6), jfif(), adobe, tables, scan, secondScan, JPEG_END),
  );
  expect([hasImageMetadata(photo), hasImageMetadata(stripped)]).toEqual([true, false]);
});

test.each([
  ['upright', [exif(1, 'exif')], []],
  ['rotated by its second segment', [jpegSegment(0xe1, 'http'), exif(3, 'exif')], [orientationApp1(3)]],
  ['rotated by an invalid value', [exif(9, 'exif')], []],
])('stripJpegMetadata for a JPEG that is %s', (_, notes, kept) =>
  expect(stripJpegMetadata(join(JPEG_START, ...notes, tables, scan, JPEG_END))).toEqual(
    join(JPEG_START, ...kept, tables, scan, JPEG_END),
  ),
);

const IHDR = pngChunk('IHDR', 'SIZE');
const IDAT = pngChunk('IDAT', 'PIXELS');
const IEND = pngChunk('IEND');
const PNG = '\x89PNG\r\n\x1a\n';

test('a PNG without its metadata keeps its pixels, frames, colour profile and orientation', () => {
  const frames = [pngChunk('acTL', 'COUNT'), IDAT, pngChunk('fcTL', 'TIME'), pngChunk('fdAT', 'PIXELS')];
  const picture = join(
    PNG,
    IHDR,
    pngChunk('iCCP', secret('profile-name'), [0, 0], zlibSync(iccProfile('png'))),
    pngChunk('eXIf', exifData(8, 'exif')),
    pngChunk('tIME', secret('time')),
    pngChunk('acTL', 'COUNT'),
    IDAT,
    pngChunk('tEXt', 'Author\0', secret('text')),
    ...frames.slice(2),
    pngChunk('iTXt', 'XML:com.adobe.xmp\0', secret('xmp')),
    pngChunk('zTXt', secret('packed')),
    IEND,
    secret('tail'),
  );
  const stripped = stripChunkMetadata(picture)!;
  expect(secretsIn(stripped)).toEqual([]);
  const types = new TextDecoder('latin1').decode(stripped).match(/IHDR|iCCP|eXIf|acTL|IDAT|fcTL|fdAT|IEND/g);
  expect(types).toEqual(['IHDR', 'iCCP', 'eXIf', 'acTL', 'IDAT', 'fcTL', 'fdAT', 'IEND']);
  expect([hasImageMetadata(picture), hasImageMetadata(stripped)]).toEqual([true, false]);
});

test('stripChunkMetadata removes a colour profile that decompresses to a huge size', () => {
  const bomb = zlibSync(zeros(5 * 2 ** 20), { level: 1 });
  expect(stripChunkMetadata(join(PNG, IHDR, pngChunk('iCCP', 'icc', [0, 0], bomb), IDAT, IEND))).toEqual(
    join(PNG, IHDR, IDAT, IEND),
  );
});

test('a WebP without its metadata keeps its frames and colour profile', () => {
  const frame = (...parts: readonly Part[]) => riffChunk('ANMF', zeros(16), ...parts);
  const pixels = riffChunk('VP8L', 'PIXEL');
  const picture = join(
    webpFile(
      riffChunk('VP8X', [0x2e], zeros(9)),
      riffChunk('ICCP', iccProfile('webp')),
      riffChunk('ANIM', zeros(6)),
      frame(riffChunk('ALPH', 'ALPHA'), pixels, riffChunk('NOTE', secret('in-frame'))),
      riffChunk('EXIF', exifData(1, 'exif')),
      riffChunk('XMP ', secret('xmp')),
      riffChunk('NOTE', secret('unknown')),
    ),
    secret('tail'),
  );
  const stripped = stripChunkMetadata(picture)!;
  expect(secretsIn(stripped)).toEqual([]);
  const start = stripped.length - frame(riffChunk('ALPH', 'ALPHA'), pixels).length;
  expect(stripped.subarray(start)).toEqual(frame(riffChunk('ALPH', 'ALPHA'), pixels));
  expect(stripped.subarray(4, 8)).toEqual(join(little(stripped.length - 8)));
  expect(stripped[20]).toBe(0x22); // It has a colour profile and an animation.
  expect([hasImageMetadata(picture), hasImageMetadata(stripped)]).toEqual([true, false]);
});

test('a GIF without its metadata keeps its frames, delays and loop count', () => {
  const extension = (label: number, ...blocks: readonly string[]) =>
    join([0x21, label], ...blocks.flatMap((block) => [[block.length], block]), [0]);
  const header = join('GIF89a', [1, 0, 1, 0, 0x80, 0, 0], 'COLOUR');
  const loop = extension(255, 'NETSCAPE2.0', '\x01\0\0');
  const picture = join(extension(249, 'TIME'), [0x2c, 0, 0, 0, 0, 1, 0, 1, 0, 0x80], 'COLOUR', [2, 3], 'PIX', [0]);
  const file = join(
    header,
    loop,
    extension(254, secret('comment')),
    picture,
    extension(255, 'XMP DataXMP', secret('xmp')),
    extension(7, secret('unknown')),
    picture,
    [0x3b],
    secret('tail'),
  );
  const stripped = stripChunkMetadata(file)!;
  expect(stripped).toEqual(join(header, loop, picture, picture, [0x3b]));
  expect([hasImageMetadata(file), hasImageMetadata(stripped)]).toEqual([true, false]);
});

test.each([
  ['a JPEG that ends before its image data', join(JPEG_START, jfif(), tables)],
  ['a JPEG with a segment beyond the end of the file', join(JPEG_START, [0xff, 0xdb, 0xff, 0xff], 'TABLES')],
  ['a PNG without an end chunk', join(PNG, IHDR, IDAT)],
  ['a PNG with a chunk beyond the end of the file', join(PNG, IHDR, big(0xffff_fff0), 'IDAT', zeros(20))],
  ['a WebP that is shorter than its header says', webpFile(riffChunk('VP8 ', 'PIXELS')).slice(0, -2)],
  ['a WebP with a chunk beyond the end of the file', webpFile(join('VP8 ', little(99), 'PIXELS'))],
  ['a GIF that ends inside an extension', join('GIF89a', [1, 0, 1, 0, 0, 0, 0, 0x21, 254, 200], 'comment')],
])('%s is rejected, and counts as having metadata', (_, file) => {
  expect([stripJpegMetadata(file), stripChunkMetadata(file), hasImageMetadata(file)]).toEqual([
    undefined,
    undefined,
    true,
  ]);
});

test.each([
  ['a bitmap', join('BM', zeros(60)), false],
  ['HEIF', join(big(24), 'ftypheic', zeros(12)), true],
  ['TIFF', join('II*\0', zeros(20)), true],
  ['a JPEG with only its orientation', join(JPEG_START, orientationApp1(6), tables, scan, JPEG_END), false],
])('hasImageMetadata for %s: %s', (_, file, has) => expect(hasImageMetadata(file)).toBe(has));

test('damaged images are cleaned or rejected', () => {
  const pictures = [
    join(
      JPEG_START,
      jfif(),
      exif(6, 'exif'),
      jpegSegment(0xe2, 'ICC_PROFILE\0', [1, 1], iccProfile('jpeg')),
      scan,
      secondScan,
    ),
    join(
      PNG,
      IHDR,
      pngChunk('iCCP', 'icc', [0, 0], zlibSync(iccProfile('png'))),
      pngChunk('eXIf', exifData(6, 'exif')),
      IDAT,
      IEND,
    ),
    webpFile(
      riffChunk('VP8X', zeros(10)),
      riffChunk('ICCP', iccProfile('webp')),
      riffChunk('ANMF', zeros(16), riffChunk('VP8 ', 'PIX')),
    ),
    join('GIF89a', [1, 0, 1, 0, 0, 0, 0, 0x21, 254, 3], 'ABC', [0, 0x2c, 0, 0, 0, 0, 1, 0, 1, 0, 0, 2, 1, 0, 0, 0x3b]),
  ];
  for (const file of pictures.flatMap((picture) => [...damaged(picture)])) {
    const stripped = stripJpegMetadata(file) ?? stripChunkMetadata(file);
    expect(hasImageMetadata(stripped ?? pictures[0]!)).toBe(!stripped);
  }
});
