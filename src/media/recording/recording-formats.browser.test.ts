import { ALL_FORMATS, BufferSource, Input } from 'mediabunny';
import { expect, test } from 'vitest';
import { AU_HEADER_BYTES, auEncoder } from './encoders/au-encoder.ts';
import { flacEncoder } from './encoders/flac/flac-encoder.ts';
import { toPcm24 } from './encoders/pcm.ts';
import { wavEncoder } from './encoders/wav-encoder.ts';
import { FileSink, type StagedFile } from './file-sink.ts';
import { repairRecording } from './repair-recording.ts';

const RATE = 48_000;
const ENCODERS = { flac: flacEncoder, wav: wavEncoder, au: auEncoder };
type Format = keyof typeof ENCODERS;

/** `room`: the maximum size in bytes. */
function memoryFile(room = Infinity) {
  let bytes = new Uint8Array();
  const file: StagedFile = {
    getSize: () => bytes.length,
    truncate: (size) => void (bytes = bytes.slice(0, size)),
    flush: () => {},
    close: () => {},
    read(into, { at }) {
      const piece = bytes.subarray(at, at + into.length);
      into.set(piece);
      return piece.length;
    },
    write(all, { at }) {
      const piece = all.subarray(0, Math.max(0, room - at));
      const longer = new Uint8Array(Math.max(bytes.length, at + piece.length));
      longer.set(bytes);
      longer.set(piece, at);
      bytes = longer;
      return piece.length;
    },
  };
  return { file, bytes: () => bytes };
}

function write(file: StagedFile, format: Format, samples: Float32Array): void {
  const sink = new FileSink(file);
  const encoder = ENCODERS[format]({ sampleRate: RATE, title: 'Ana 😀' });
  sink.append(encoder.start());
  for (let at = 0; at < samples.length; at += 1_000) {
    for (const piece of encoder.write(samples.subarray(at, at + 1_000))) sink.append(piece);
  }
  const { tail, patch } = encoder.finish();
  if (tail) sink.append(tail);
  sink.writeAt(patch.at, patch.bytes);
}

/** The samples as the browser decodes them, as integers. It doesn't support AU. */
async function listen(format: Format, bytes: Uint8Array<ArrayBuffer>): Promise<Int32Array> {
  if (format === 'au') return readAu(new DataView(bytes.buffer));
  const audio = await new OfflineAudioContext(1, 1, RATE).decodeAudioData(bytes.slice().buffer);
  return Int32Array.from(audio.getChannelData(0), (sample) => Math.round(sample * 2 ** 23));
}

/** Empty if the header is wrong. */
function readAu(file: DataView): Int32Array {
  const header = [0x2e_73_6e_64, AU_HEADER_BYTES, file.byteLength - AU_HEADER_BYTES, 6, RATE, 1];
  const isRight = header.every((value, index) => value === file.getUint32(index * 4));
  const length = isRight ? (file.byteLength - AU_HEADER_BYTES) / 4 : 0;
  return Int32Array.from({ length }, (_, index) => toPcm24(file.getFloat32(AU_HEADER_BYTES + index * 4)));
}

/** Index of the first sample that differs from the original, or -1. */
const firstWrong = (heard: Int32Array, samples: Float32Array): number =>
  heard.findIndex((value, index) => value !== toPcm24(samples[index] ?? Number.NaN));

const noise = (loudness: number) => () => (Math.random() * 2 - 1) * loudness;
const SOUNDS: Readonly<Record<string, (index: number) => number>> = {
  silence: () => 0,
  'a voice': (index) => Math.sin(index / 40) * Math.sin(index / 9_000) * 0.4 + noise(0.001)(),
  'quiet noise': noise(0.0001),
  'loud noise': noise(1),
  'what is too loud': (index) => [2, -2, Number.NaN, 0.5][index % 4] ?? 0,
};
const SOUND_LENGTHS = [4_096 * 130 + 1_000, 4_097, 1];

test.each(
  Object.entries(SOUNDS).flatMap(([name, sound]) => SOUND_LENGTHS.map((length) => [name, length, sound] as const)),
)('%s of %i samples is decoded unchanged in every format', async (_, length, sound) => {
  const samples = Float32Array.from({ length }, (__, index) => sound(index));
  for (const format of ['flac', 'wav', 'au'] as const) {
    const { file, bytes } = memoryFile();
    write(file, format, samples);
    const heard = await listen(format, bytes());
    expect([format, heard.length, firstWrong(heard, samples)]).toEqual([format, length, -1]);
    // Complete files stay intact, except that an odd number of samples may lose the last one.
    repairRecording(file, format);
    expect((await listen(format, bytes())).length).toBeGreaterThanOrEqual(length - 1);
  }
});

test.each(['flac', 'wav', 'au'] as const)(
  'a truncated %s recording keeps its samples after repairRecording',
  async (format) => {
    const samples = Float32Array.from({ length: RATE * 3 }, (_, index) => SOUNDS['a voice']!(index));
    const whole = memoryFile();
    write(whole.file, format, samples);
    for (const room of [0.5, 0.77, 0.999].map((share) => Math.floor(whole.file.getSize() * share))) {
      const { file, bytes } = memoryFile(room);
      expect(() => write(file, format, samples)).toThrow();
      expect(repairRecording(file, format)).toBe(true);
      const heard = await listen(format, bytes());
      expect(firstWrong(heard, samples)).toBe(-1);
      expect(heard.length).toBeGreaterThan((room / whole.file.getSize()) * samples.length * 0.9 - 8_192);
      if (format === 'au') continue;
      const input = new Input({ source: new BufferSource(bytes()), formats: ALL_FORMATS });
      expect(await input.computeDuration()).toBeCloseTo(heard.length / RATE);
    }
  },
);

test('a recording has the speaker’s name as its title', async () => {
  const { file, bytes } = memoryFile();
  write(file, 'flac', new Float32Array(10_000));
  const input = new Input({ source: new BufferSource(bytes()), formats: ALL_FORMATS });
  expect(await input.getMetadataTags()).toMatchObject({ title: 'Ana 😀' });
});
