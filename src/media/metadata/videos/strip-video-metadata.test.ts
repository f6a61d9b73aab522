import { expect, test } from 'vitest';
import {
  big,
  box,
  damaged,
  element,
  fullBox,
  join,
  moov,
  type Part,
  secret,
  secretsIn,
  type TrackFixture,
  videoEntry,
  zeros,
} from '../media-files.fixture.ts';
import { FILM_SNIFF_BYTES, sniffVideoMime } from './sniff-video.ts';
import { stripVideoMetadata } from './strip-video-metadata.ts';

const text = (bytes: Uint8Array) => new TextDecoder('latin1').decode(bytes);
const fileOf = (...parts: readonly Part[]) => new File([join(...parts)], 'film.mp4', { type: 'video/mp4' });

async function strip(...parts: readonly Part[]) {
  const stripped = await stripVideoMetadata(fileOf(...parts));
  return stripped && new Uint8Array(await stripped.arrayBuffer());
}

/** Changes the number that is `distance` bytes after the first occurrence of `name`. */
const withNumber = (bytes: Uint8Array, name: string, distance: number, value: number) => {
  const at = text(bytes).indexOf(name) + distance;
  return join(bytes.subarray(0, at), big(value), bytes.subarray(at + 4));
};

const ftyp = box('ftyp', 'mp42', zeros(4), 'isom', 'SECR');
const mediaStart = ftyp.length + 8;

/** Contents of the media data: samples of a track, or data that no index refers to. */
const MEDIA = [
  ['video', 'FRAME1'],
  ['video', 'FRAME2'],
  ['positions', secret('gps-track')],
  ['sound', 'SOUND'],
  ['', secret('between-samples')],
  ['subtitles', secret('gps-in-subtitles')],
  ['video', 'FRAME3'],
] as const;
const mdat = box('mdat', ...MEDIA.map(([, data]) => data));

const chunksOf = (track: string): TrackFixture['chunks'] =>
  MEDIA.flatMap(([owner, data], index) => {
    const start = mediaStart + MEDIA.slice(0, index).reduce((length, [, before]) => length + before.length, 0);
    return owner === track ? [{ start, sizes: [2, data.length - 2] }] : [];
  });

const videoTrack: TrackFixture = {
  handler: 'vide',
  entry: videoEntry('avc1', box('avcC', 'CONFIG'), box('uuid', secret('uuid-in-entry'))),
  chunks: chunksOf('video'),
  notes: [box('udta', secret('udta-of-track')), box('meta', secret('meta-of-track'))],
};
const soundTrack: TrackFixture = { handler: 'soun', entry: box('mp4a', zeros(28)), chunks: chunksOf('sound') };
const positions: TrackFixture = { handler: 'meta', entry: box('mebx', secret('keys')), chunks: chunksOf('positions') };
const subtitles: TrackFixture = { handler: 'text', entry: box('text', zeros(8)), chunks: chunksOf('subtitles') };

test('an MP4 without its metadata keeps its video and audio samples at the same offsets', async () => {
  const movie = moov(
    [videoTrack, soundTrack, positions, subtitles],
    box('udta', box('\xa9xyz', secret('place'))),
    box('meta', secret('keys-and-values')),
    box('gps ', secret('dash-cam')),
  );
  const notes = [
    box('uuid', [0xbe, 0x7a], zeros(14), secret('xmp')),
    join(big(1), 'free', big(16 + 11, 8), secret('free')),
    box('skip', zeros(9)),
    box('meta', secret('meta-of-file')),
  ];
  const stripped = (await strip(ftyp, mdat, movie, ...notes))!;
  expect(secretsIn(stripped)).toEqual([]);
  expect(stripped.length).toBe(join(ftyp, mdat, movie, ...notes).length);
  expect(text(stripped.subarray(mediaStart, mediaStart + mdat.length - 8))).toBe(
    MEDIA.map(([, data]) => (data.startsWith('SECRET') ? '\0'.repeat(data.length) : data)).join(''),
  );
  expect(text(stripped)).toContain('avcCCONFIG');
  expect(text(stripped).match(/trak/g)).toHaveLength(2);
  expect(await strip(stripped)).toEqual(stripped);
});

test('a clean MP4 is returned as the same file, and data after its end is removed', async () => {
  const chunks = [{ start: mediaStart, sizes: [5] }];
  const film = (await strip(ftyp, box('mdat', 'FRAME'), moov([{ ...videoTrack, chunks }])))!;
  const file = fileOf(film);
  expect(await stripVideoMetadata(file)).toBe(file);
  expect(await strip(film, [0xff, 0xff, 0xff, 0xff], secret('tail'))).toEqual(film);
});

test('an MP4 that starts with a proprietary box is cleaned too', async () => {
  const film = [box('SONY', secret('camera')), ftyp, moov([emptyTrack('vide')], box('udta', secret('place')))];
  expect(secretsIn((await strip(...film))!)).toEqual([]);
});

test.each([
  ['mp42', 'video/mp4'],
  ['qt  ', 'video/quicktime'],
  ['M4A ', undefined],
])('sniffVideoMime for the brand "%s": %s', (brand, mime) =>
  expect(sniffVideoMime(box('ftyp', brand, zeros(4)))).toBe(mime),
);

test('uncompressed QuickTime audio is kept although its index gives a smaller size', async () => {
  const samples = '1122334455';
  const entry = box('sowt', zeros(6), [0, 1], zeros(8), [0, 1, 0, 16], zeros(8));
  const sound = { handler: 'soun', entry, chunks: [{ start: mediaStart, sizes: [1, 1, 1, 1, 1] }] };
  const movie = moov([sound]);
  const oneLength = withNumber(movie, 'stsz', 8, 1); // Replaces the list of sizes.
  const stripped = (await strip(ftyp, box('mdat', samples, secret('behind')), oneLength))!;
  expect(text(stripped)).toContain(`mdat${samples}\0`);
  expect(secretsIn(stripped)).toEqual([]);
});

const fragment = join(
  box('moof', fullBox('mfhd', 0, big(1)), box('traf', box('udta', secret('fragment')))),
  box('mdat', 'FRAME'),
);
const emptyTrack = (handler: string): TrackFixture => ({ handler, entry: videoEntry('vp09'), chunks: [] });

test('a fragmented MP4 loses its metadata, and is rejected if it has a track of positions', async () => {
  const stripped = (await strip(ftyp, moov([emptyTrack('vide')], box('udta', secret('place'))), fragment))!;
  expect([secretsIn(stripped), text(stripped).includes('FRAME')]).toEqual([[], true]);
  expect(await strip(ftyp, moov([emptyTrack('vide'), emptyTrack('camm')]), fragment)).toBeUndefined();
});

test.each([
  ['that is truncated', join(ftyp, moov([videoTrack]), mdat).slice(0, -1)],
  ['without an index', join(ftyp, mdat)],
  ['whose index is truncated', join(ftyp, mdat, box('moov', moov([videoTrack]).slice(8, -3)))],
  ['whose index refers to missing samples', join(ftyp, mdat, withNumber(moov([videoTrack]), 'stsc', 16, 9))],
  ['with a compressed index', join(ftyp, mdat, box('moov', box('cmov', 'PACKED')))],
  ['that ends after its first box', ftyp],
])('stripVideoMetadata rejects a video %s', async (_, file) => expect(await strip(file)).toBeUndefined());

/** Three packets of a video, as written by camcorders and television stations. */
const transportStream = (before: readonly number[]) =>
  join(...[0, 1, 2].flatMap(() => [before, [0x47], secret('place'), zeros(187 - secret('place').length)]));

test.each([
  ['video/x-msvideo', join('RIFF', big(40), 'AVI LIST', zeros(4), secret('camera'))],
  ['video/mp2t', transportStream([])],
  ['video/mp2t', transportStream([0, 0, 0, 1])],
  ['video/mpeg', join([0, 0, 1, 0xba], secret('place'))],
])('a video of type %s is recognised by its content, and rejected because it cannot be cleaned', async (mime, film) => {
  expect(sniffVideoMime(film.subarray(0, FILM_SNIFF_BYTES))).toBe(mime);
  expect(await strip(film)).toBeUndefined();
});

test('a TypeScript file whose MIME type is that of a video is returned unchanged', async () => {
  const file = new File(['export const GREETING = "Grüße";\n'], 'greeting.ts', { type: 'video/mp2t' });
  expect(await stripVideoMetadata(file)).toBe(file);
});

const EBML = element(0x1a45dfa3, element(0x4282, 'webm'));
const info = element(
  0x1549a966,
  element(0x2ad7b1, big(1_000_000)),
  element(0x4461, secret('d')),
  element(0x7ba9, secret('title')),
  element(0x5741, secret('program')),
);
const trackEntry = (number: number, type: number, ...fields: readonly Part[]) =>
  element(0xae, element(0xd7, [number]), element(0x83, [type]), ...fields);
const tracks = element(
  0x1654ae6b,
  trackEntry(1, 1, element(0x86, 'V_VP9'), element(0x536e, secret('track-name'))),
  trackEntry(2, 0x21, element(0x86, secret('codec'))),
);
const block = (track: number, data: string) => element(0xa3, [0x80 | track, 0, 0, 0], data);
const cluster = [
  element(0xe7, [0]),
  block(1, 'FRAME1'),
  block(2, secret('positions')),
  element(0xa0, element(0x9b, [1]), element(0xa1, [0x81, 0, 0, 0], 'FRAME2')),
  element(0xa0, element(0xa1, [0x82, 0, 0, 0], secret('more-positions'))),
  element(0xec, secret('space')),
];
const tags = [element(0x1254c367, secret('tags')), element(0x1941a469, secret('attachment'), zeros(300))];
/** An unknown length, as in recordings by browsers. */
const OPEN = [0x01, 0xff, 0xff, 0xff, 0xff, 0xff, 0xff, 0xff];

test.each([
  ['of known length', [EBML, element(0x18538067, info, tracks, element(0x1f43b675, ...cluster), ...tags)]],
  ['of unknown length', [EBML, big(0x18538067), OPEN, info, tracks, big(0x1f43b675), OPEN, ...cluster, ...tags]],
])('a WebM %s keeps its video frames at the same offsets without its metadata', async (_, film) => {
  const stripped = (await strip(...film, [0xff, 0xd8], secret('tail')))!;
  expect(secretsIn(stripped)).toEqual([]);
  expect(stripped.length).toBe(join(...film).length);
  expect(text(stripped).indexOf('FRAME2')).toBe(text(join(...film)).indexOf('FRAME2'));
  expect(text(stripped).match(/V_VP9|FRAME\d/g)).toEqual(['V_VP9', 'FRAME1', 'FRAME2']);
  const clean = fileOf(stripped);
  expect(await stripVideoMetadata(clean)).toBe(clean);
});

test.each([
  ['MP4', join(ftyp, mdat, moov([videoTrack, positions]), box('free', secret('free')))],
  ['WebM', join(EBML, element(0x18538067, info, tracks, element(0x1f43b675, ...cluster), ...tags))],
])('a damaged %s is cleaned or rejected', async (_, file) => {
  for (const bytes of damaged(file)) expect((await strip(bytes))?.length ?? 0).toBeLessThanOrEqual(bytes.length);
});
