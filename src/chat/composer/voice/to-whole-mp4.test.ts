import {
  ALL_FORMATS,
  BlobSource,
  BufferTarget,
  EncodedAudioPacketSource,
  EncodedPacket,
  EncodedPacketSink,
  Input,
  Mp4OutputFormat,
  Output,
  type OutputFormat,
  WebMOutputFormat,
} from 'mediabunny';
import { expect, test } from 'vitest';
import { toWholeMp4 } from './to-whole-mp4.ts';

const PACKETS = 100;
const PACKET_SECS = 0.02;

async function record(format: OutputFormat): Promise<Blob> {
  const target = new BufferTarget();
  const output = new Output({ format, target });
  const audio = new EncodedAudioPacketSource('opus');
  output.addAudioTrack(audio);
  await output.start();
  const decoderConfig = { codec: 'opus', numberOfChannels: 1, sampleRate: 48_000 };
  for (let at = 0; at < PACKETS; at++) {
    const sound = Uint8Array.of(0x78, at, 1, 2, 3);
    await audio.add(new EncodedPacket(sound, 'key', at * PACKET_SECS, PACKET_SECS), { decoderConfig });
  }
  await output.finalize();
  return new Blob([target.buffer!]);
}

async function readPackets(file: Blob): Promise<string[]> {
  const track = await new Input({ source: new BlobSource(file), formats: ALL_FORMATS }).getPrimaryAudioTrack();
  const packets: string[] = [];
  for await (const { data } of new EncodedPacketSink(track!).packets()) packets.push(data.join());
  return packets;
}

test.each([
  ['a WebM without an index', new WebMOutputFormat({ appendOnly: true })],
  ['a fragmented MP4', new Mp4OutputFormat({ fastStart: 'fragmented' })],
])('toWholeMp4 converts %s into an MP4 with its index first and the same audio packets', async (_, format) => {
  const recorded = await record(format);
  const whole = await toWholeMp4(recorded);
  const boxes = (await whole.text()).match(/ftyp|moov|moof|mdat/g);
  expect([whole.type, boxes]).toEqual(['audio/mp4', ['ftyp', 'moov', 'mdat']]);
  expect(await readPackets(whole)).toEqual(await readPackets(recorded));
});
