// Browsers must still show the cleaned files, with the same colours.
import { zlibSync } from 'fflate';
import { expect, test } from 'vitest';
import type { Bytes } from './bytes.ts';
import {
  avifPhoto,
  big,
  box,
  element,
  exifData,
  join,
  jpegSegment,
  moov,
  type Part,
  pngChunk,
  riffChunk,
  secret,
  secretsIn,
  videoEntry,
  webpFile,
  zeros,
} from './media-files.fixture.ts';
import { hasImageMetadata, stripChunkMetadata } from './pictures/image-metadata.ts';
import { stripJpegMetadata } from './pictures/jpeg-metadata.ts';
import { stripUndecodableImage } from './pictures/undecodable-images.ts';
import { stripVideoMetadata } from './videos/strip-video-metadata.ts';

/** A real profile in which red and green are swapped. */
function swappedColours(): Bytes {
  const fixed = (...values: readonly number[]) =>
    join('XYZ ', zeros(4), ...values.map((value) => big(Math.round(value * 65_536))));
  const text = join('mluc', zeros(4), big(1), big(12), 'enUS', big(20), big(28), secret('screen-name'), zeros(7));
  const curve = join('curv', zeros(4), big(1), [2, 0x33, 0, 0]);
  const tags: [string, Bytes][] = [
    ['desc', text],
    ['cprt', text],
    ['wtpt', fixed(0.9642, 1, 0.8249)],
    ['rXYZ', fixed(0.3851, 0.7169, 0.0971)],
    ['gXYZ', fixed(0.4361, 0.2225, 0.0139)],
    ['bXYZ', fixed(0.1431, 0.0606, 0.7141)],
    ['rTRC', curve],
    ['gTRC', curve],
    ['bTRC', curve],
  ];
  let start = 132 + tags.length * 12;
  const table = tags.map(([name, { length }]) => join(name, big((start += length) - length), big(length)));
  const body = join(big(tags.length), ...table, ...tags.map(([, content]) => content));
  const white = fixed(0.9642, 1, 0.8249).slice(8);
  return join(
    big(128 + body.length),
    zeros(4),
    [2, 0x10, 0, 0],
    'mntrRGB XYZ ',
    secret('day'),
    zeros(2),
    'acsp',
    zeros(8),
    secret('m'),
    zeros(12),
    white,
    zeros(48),
    body,
  );
}

async function drawn(type: string): Promise<Bytes> {
  const canvas = new OffscreenCanvas(40, 20);
  const context = canvas.getContext('2d')!;
  context.fillStyle = '#f00';
  context.fillRect(0, 0, 40, 20);
  return new Uint8Array(await (await canvas.convertToBlob({ type, quality: 0.9 })).arrayBuffer());
}

/** The image's size, and the colour in its centre. Each channel is rounded to none, half or full. */
async function inspect(bytes: Bytes, type: string) {
  const bitmap = await createImageBitmap(new Blob([bytes], { type }));
  return { width: bitmap.width, height: bitmap.height, colour: colourOf(bitmap, bitmap.width, bitmap.height) };
}

function colourOf(source: CanvasImageSource, width: number, height: number): number[] {
  const context = new OffscreenCanvas(width, height).getContext('2d')!;
  context.drawImage(source, 0, 0);
  return [...context.getImageData(width / 2, height / 2, 1, 1).data]
    .slice(0, 3)
    .map((value) => Math.round(value / 127.5));
}

const GREEN = [0, 2, 0];
const TURNED = { width: 20, height: 40, colour: GREEN };

test('a browser shows a cleaned JPEG with the same colours and orientation', async () => {
  const plain = await drawn('image/jpeg');
  const photo = join(
    plain.subarray(0, 2),
    jpegSegment(0xe1, 'Exif\0\0', exifData(6, 'exif')),
    jpegSegment(0xe2, 'ICC_PROFILE\0', [1, 1], swappedColours()),
    plain.subarray(2),
    plain,
    secret('tail'),
  );
  const stripped = stripJpegMetadata(photo)!;
  expect(secretsIn(stripped)).toEqual([]);
  expect([await inspect(photo, 'image/jpeg'), await inspect(stripped, 'image/jpeg')]).toEqual([TURNED, TURNED]);
});

/** With the checksum that decoders expect. */
function summedChunk(type: string, ...data: readonly Part[]): Bytes {
  const chunk = pngChunk(type, ...data);
  chunk.set(big(crc32(chunk.subarray(4, -4))), chunk.length - 4);
  return chunk;
}

function crc32(bytes: Uint8Array): number {
  let crc = -1;
  for (const byte of bytes) {
    crc ^= byte;
    for (let bit = 0; bit < 8; bit++) crc = (crc >>> 1) ^ (0xedb88320 & -(crc & 1));
  }
  return ~crc >>> 0;
}

test('a browser shows a cleaned PNG with the same colours and orientation', async () => {
  const plain = await drawn('image/png');
  const afterHeader = 33;
  const picture = join(
    plain.subarray(0, afterHeader),
    summedChunk('iCCP', secret('name'), [0, 0], zlibSync(swappedColours())),
    summedChunk('eXIf', exifData(6, 'exif')),
    summedChunk('tEXt', 'Author\0', secret('text')),
    plain.subarray(afterHeader),
  );
  const stripped = stripChunkMetadata(picture)!;
  expect(secretsIn(stripped)).toEqual([]);
  expect([await inspect(picture, 'image/png'), await inspect(stripped, 'image/png')]).toEqual([TURNED, TURNED]);
  expect([hasImageMetadata(plain), hasImageMetadata(stripped)]).toEqual([false, false]);
});

test('a browser shows a cleaned WebP with the same colours', async () => {
  const plain = await drawn('image/webp');
  const hasFeatures = new TextDecoder().decode(plain.subarray(12, 16)) === 'VP8X';
  const picture = webpFile(
    riffChunk('VP8X', [0x28], zeros(3), [39, 0, 0, 19, 0, 0]),
    riffChunk('ICCP', swappedColours()),
    plain.subarray(hasFeatures ? 30 : 12),
    riffChunk('EXIF', exifData(1, 'exif')),
  );
  const stripped = stripChunkMetadata(picture)!;
  expect(secretsIn(stripped)).toEqual([]);
  const shown = { width: 40, height: 20, colour: GREEN };
  expect([await inspect(picture, 'image/webp'), await inspect(stripped, 'image/webp')]).toEqual([shown, shown]);
});

test('a browser shows a cleaned AVIF with the same orientation', async () => {
  const picture = avifPhoto();
  const stripped = new Uint8Array(await (await stripUndecodableImage(new File([picture], 'a')))!.arrayBuffer());
  expect([secretsIn(picture).length, secretsIn(stripped)]).toEqual([2, []]);
  const shown = { width: 8, height: 16, colour: GREEN };
  expect([await inspect(picture, 'image/avif'), await inspect(stripped, 'image/avif')]).toEqual([shown, shown]);
});

test('a cleaned GIF is still animated', async () => {
  // One pixel, in the second of two colours.
  const frame = join([0x21, 0xf9, 4, 0, 10, 0, 0, 0, 0x2c, 0, 0, 0, 0, 1, 0, 1, 0, 0, 2, 2, 0x4c, 1, 0]);
  const start = join('GIF89a', [1, 0, 1, 0, 0x80, 0, 0, 0, 0, 0, 0, 255, 0]);
  const loop = join([0x21, 0xff, 11], 'NETSCAPE2.0', [3, 1, 0, 0, 0]);
  const comment = join([0x21, 0xfe, 11], secret('text'), [0]);
  const stripped = stripChunkMetadata(join(start, comment, loop, frame, comment, frame, [0x3b]))!;
  expect(secretsIn(stripped)).toEqual([]);
  const decoder = new ImageDecoder({ data: stripped, type: 'image/gif' });
  await decoder.tracks.ready;
  expect(decoder.tracks.selectedTrack).toMatchObject({ frameCount: 2, repetitionCount: Infinity });
  const { image } = await decoder.decode({ frameIndex: 1 });
  expect([colourOf(image, 1, 1), image.duration]).toEqual([GREEN, 100_000]);
});

/** The colour of a video at its end. */
async function lastColour(film: Blob): Promise<number[]> {
  const video = document.createElement('video');
  video.muted = true;
  video.src = URL.createObjectURL(film);
  await video.play();
  await new Promise((resolve) => video.addEventListener('ended', resolve));
  return colourOf(video, video.videoWidth, video.videoHeight);
}

async function record(type: string): Promise<Bytes> {
  const canvas = document.createElement('canvas');
  canvas.width = canvas.height = 64;
  const context = canvas.getContext('2d')!;
  const recorder = new MediaRecorder(canvas.captureStream(20), { mimeType: type });
  const parts: Blob[] = [];
  recorder.ondataavailable = ({ data }) => parts.push(data);
  const stopped = new Promise((resolve) => recorder.addEventListener('stop', resolve));
  recorder.start();
  for (let frame = 0; frame < 12; frame++) {
    context.fillStyle = frame % 2 ? '#0f0' : '#0f1';
    context.fillRect(0, 0, 64, 64);
    await new Promise((resolve) => setTimeout(resolve, 50));
  }
  recorder.stop();
  await stopped;
  return new Uint8Array(await new Blob(parts).arrayBuffer());
}

test.each([
  ['video/webm', element(0x1254c367, secret('tags'))],
  ['video/mp4', box('udta', secret('place'))],
])('a cleaned browser recording of type %s still plays', async (type, notes) => {
  const film = new File([await record(type), notes], 'film', { type });
  const stripped = (await stripVideoMetadata(film))!;
  expect(secretsIn(new Uint8Array(await stripped.arrayBuffer()))).toEqual([]);
  expect(await lastColour(stripped)).toEqual(GREEN);
});

test('a cleaned camera video still plays', async () => {
  const samples: Bytes[] = [];
  const encoder = new VideoEncoder({
    output: (chunk) => {
      const sample = new Uint8Array(chunk.byteLength);
      chunk.copyTo(sample);
      samples.push(sample);
    },
    error: (error) => expect.unreachable(error.message),
  });
  encoder.configure({ codec: 'vp09.00.10.08', width: 64, height: 64 });
  const canvas = new OffscreenCanvas(64, 64);
  const context = canvas.getContext('2d')!;
  for (const [index, colour] of ['#f00', '#00f', '#0f0', '#0f0'].entries()) {
    context.fillStyle = colour;
    context.fillRect(0, 0, 64, 64);
    const frame = new VideoFrame(canvas, { timestamp: index * 100_000 });
    encoder.encode(frame, { keyFrame: index === 0 });
    frame.close();
  }
  await encoder.flush();

  const ftyp = box('ftyp', 'isom', zeros(4), 'mp42');
  const positions = secret('positions');
  const chunks = samples.map((sample, index) => ({
    start: ftyp.length + 8 + join(...samples.slice(0, index)).length + index * positions.length,
    sizes: [sample.length],
  }));
  const entry = videoEntry('vp09', box('vpcC', [1, 0, 0, 0, 0, 10, 0x82, 2, 2, 2, 0, 0]));
  const film = join(
    ftyp,
    box('mdat', ...samples.flatMap((sample) => [sample, positions])),
    moov(
      [
        { handler: 'vide', entry, chunks },
        {
          handler: 'meta',
          entry: box('mebx', zeros(8)),
          chunks: chunks.map(({ start, sizes }) => ({ start: start + sizes[0]!, sizes: [positions.length] })),
        },
      ],
      box('udta', secret('place')),
    ),
  );
  const stripped = (await stripVideoMetadata(new File([film], 'film.mp4', { type: 'video/mp4' })))!;
  expect(secretsIn(new Uint8Array(await stripped.arrayBuffer()))).toEqual([]);
  expect(await lastColour(stripped)).toEqual(GREEN);
});
