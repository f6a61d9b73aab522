// Videos written by another library must contain the same samples after cleaning.
import {
  ALL_FORMATS,
  type AudioCodec,
  BlobSource,
  BufferTarget,
  EncodedAudioPacketSource,
  EncodedPacket,
  EncodedPacketSink,
  EncodedVideoPacketSource,
  Input,
  MkvOutputFormat,
  MovOutputFormat,
  Mp4OutputFormat,
  Output,
  type OutputFormat,
  WebMOutputFormat,
} from 'mediabunny';
import { expect, test } from 'vitest';
import { secret, secretsIn } from '../media-files.fixture.ts';
import { stripVideoMetadata } from './strip-video-metadata.ts';

const FRAMES = 40;
const SAMPLE_RATE = 6_000;

/** Contains no zeros, so that data that is blanked by mistake is noticed. */
const noise = (length: number, seed: number) => Uint8Array.from({ length }, (_, at) => (at * 13 + seed) | 1);

async function writeFilm(format: OutputFormat, codec: AudioCodec, bytesPerFrame: number): Promise<File> {
  const target = new BufferTarget();
  const output = new Output({ format, target });
  const video = new EncodedVideoPacketSource('vp9');
  const audio = new EncodedAudioPacketSource(codec);
  output.addVideoTrack(video, { name: secret('track') });
  output.addAudioTrack(audio);
  output.setMetadataTags({ title: secret('title'), comment: secret('comment'), date: new Date(0) });
  await output.start();
  const videoConfig = { codec: 'vp09.00.10.08', codedWidth: 64, codedHeight: 64 };
  const audioConfig = { codec, numberOfChannels: 2, sampleRate: SAMPLE_RATE };
  for (let frame = 0; frame < FRAMES; frame++) {
    const time = [frame / 30, 1 / 30] as const;
    const picture = new EncodedPacket(noise(500 + frame, frame), frame % 30 ? 'delta' : 'key', ...time);
    await video.add(picture, { decoderConfig: videoConfig });
    await audio.add(new EncodedPacket(noise(bytesPerFrame, frame), 'key', ...time), { decoderConfig: audioConfig });
  }
  await output.finalize();
  return new File([target.buffer!], 'film');
}

async function readSamples(film: Blob) {
  const samples: unknown[] = [];
  for (const track of await new Input({ source: new BlobSource(film), formats: ALL_FORMATS }).getTracks()) {
    for await (const { timestamp, data } of new EncodedPacketSink(track).packets()) {
      samples.push([track.type, timestamp, data]);
    }
  }
  return samples;
}

const PLAIN_SOUND = (SAMPLE_RATE / 30) * 2;

test.each<[string, OutputFormat, AudioCodec, number]>([
  ['MP4', new Mp4OutputFormat(), 'opus', 90],
  ['fragmented MP4', new Mp4OutputFormat({ fastStart: 'fragmented' }), 'opus', 90],
  ['MOV with uncompressed audio', new MovOutputFormat(), 'pcm-s24', PLAIN_SOUND * 3],
  ['WebM', new WebMOutputFormat(), 'opus', 90],
  ['append-only Matroska', new MkvOutputFormat({ appendOnly: true }), 'pcm-s16', PLAIN_SOUND * 2],
])('a cleaned video in the format %s contains the same samples', async (_, format, codec, bytesPerFrame) => {
  const film = await writeFilm(format, codec, bytesPerFrame);
  const stripped = (await stripVideoMetadata(film))!;
  expect(secretsIn(new Uint8Array(await stripped.arrayBuffer()))).toEqual([]);
  expect(await readSamples(stripped)).toEqual(await readSamples(film));
  expect(await stripVideoMetadata(stripped)).toBe(stripped);
});
