import { toPcm24 } from './pcm.ts';
import type { Bytes, EncoderOptions, RecordingEncoder } from './types.ts';

export const WAV_HEADER_BYTES = 44;
export const WAV_SAMPLE_BYTES = 3;
/** The file size, which includes the header, still fits into 32 bits. */
const MAX_DATA_BYTES = 0xff_ff_ff_ff - 36;

/** Uncompressed, with 24 bits per sample. */
export function wavEncoder({ sampleRate }: EncoderOptions): RecordingEncoder {
  let dataBytes = 0;
  return {
    start: () => wavHeader(sampleRate, 0),
    write(samples) {
      const bytes = new Uint8Array(samples.length * WAV_SAMPLE_BYTES);
      let at = 0;
      for (const sample of samples) {
        const value = toPcm24(sample);
        bytes[at++] = value;
        bytes[at++] = value >> 8;
        bytes[at++] = value >> 16;
      }
      dataBytes += bytes.length;
      return [bytes];
    },
    finish: () => ({
      // Chunks of WAV files have an even length.
      ...(dataBytes % 2 === 1 && { tail: new Uint8Array(1) }),
      patch: { at: 0, bytes: wavHeader(sampleRate, dataBytes) },
    }),
  };
}

export function wavHeader(sampleRate: number, dataBytes: number): Bytes {
  const size = Math.min(dataBytes, MAX_DATA_BYTES);
  const header = new DataView(new ArrayBuffer(WAV_HEADER_BYTES));
  header.setUint32(0, 0x52_49_46_46); // RIFF
  header.setUint32(4, Math.min(0xff_ff_ff_ff, 36 + size + (size % 2)), true);
  header.setUint32(8, 0x57_41_56_45); // WAVE
  header.setUint32(12, 0x66_6d_74_20); // fmt
  header.setUint32(16, 16, true);
  header.setUint16(20, 1, true); // Integers.
  header.setUint16(22, 1, true); // One channel.
  header.setUint32(24, sampleRate, true);
  header.setUint32(28, sampleRate * WAV_SAMPLE_BYTES, true);
  header.setUint16(32, WAV_SAMPLE_BYTES, true);
  header.setUint16(34, WAV_SAMPLE_BYTES * 8, true);
  header.setUint32(36, 0x64_61_74_61); // data
  header.setUint32(40, size, true);
  return new Uint8Array(header.buffer);
}
