import { clampSample } from './pcm.ts';
import type { Bytes, EncoderOptions, RecordingEncoder } from './types.ts';

export const AU_HEADER_BYTES = 24;
export const AU_SAMPLE_BYTES = 4;
const UNKNOWN_SIZE = 0xff_ff_ff_ff;

/** Uncompressed, as 32-bit floats. */
export function auEncoder({ sampleRate }: EncoderOptions): RecordingEncoder {
  let dataBytes = 0;
  return {
    start: () => auHeader(sampleRate, UNKNOWN_SIZE),
    write(samples) {
      const data = new DataView(new ArrayBuffer(samples.length * AU_SAMPLE_BYTES));
      samples.forEach((sample, index) => data.setFloat32(index * AU_SAMPLE_BYTES, clampSample(sample)));
      dataBytes += data.byteLength;
      return [new Uint8Array(data.buffer)];
    },
    finish: () => ({ patch: { at: 0, bytes: auHeader(sampleRate, dataBytes) } }),
  };
}

export function auHeader(sampleRate: number, dataBytes: number): Bytes {
  const header = new DataView(new ArrayBuffer(AU_HEADER_BYTES));
  const floats = 6;
  [0x2e_73_6e_64, AU_HEADER_BYTES, Math.min(dataBytes, UNKNOWN_SIZE), floats, sampleRate, 1].forEach((value, index) =>
    header.setUint32(index * 4, value),
  );
  return new Uint8Array(header.buffer);
}
