// Repairs files that were never finished, because the page was closed or the device was full. They only need a header
// with their real length, which is as long as the old one.
import { AU_HEADER_BYTES, AU_SAMPLE_BYTES, auHeader } from './encoders/au-encoder.ts';
import { crc16, crc8 } from './encoders/flac/checksums.ts';
import { FLAC_BLOCK_SIZE, ONE_VOICE, STREAM_INFO_AT } from './encoders/flac/flac-encoder.ts';
import { WAV_HEADER_BYTES, WAV_SAMPLE_BYTES, wavHeader } from './encoders/wav-encoder.ts';
import type { StagedFile } from './file-sink.ts';
import type { RecordingFormat } from './formats.ts';

/** More than the largest frame. */
const TAIL_BYTES = 32_768;
/** Position of the sample count: the lower half of a byte, and four more bytes. */
const SAMPLES_AT = STREAM_INFO_AT + 13;

/** False if there is no sound in it. Harmless for complete files. */
export function repairRecording(file: StagedFile, format: RecordingFormat): boolean {
  if (format === 'flac') return repairFlac(file);
  if (format === 'wav') return repairWav(file);
  if (format === 'au') return repairAu(file);
  // Each page of these files is independent.
  return file.getSize() > 0;
}

function repairWav(file: StagedFile): boolean {
  const samples = Math.floor((file.getSize() - WAV_HEADER_BYTES) / WAV_SAMPLE_BYTES);
  // An even number of samples needs no padding byte, for which there may be no space.
  const dataBytes = (samples - (samples % 2)) * WAV_SAMPLE_BYTES;
  if (dataBytes <= 0) return false;
  const sampleRate = viewOf(file, 24, 4).getUint32(0, true);
  file.truncate(WAV_HEADER_BYTES + dataBytes);
  file.write(wavHeader(sampleRate, dataBytes), { at: 0 });
  return true;
}

function repairAu(file: StagedFile): boolean {
  const samples = Math.floor((file.getSize() - AU_HEADER_BYTES) / AU_SAMPLE_BYTES);
  if (samples <= 0) return false;
  const sampleRate = viewOf(file, 16, 4).getUint32(0);
  file.truncate(AU_HEADER_BYTES + samples * AU_SAMPLE_BYTES);
  file.write(auHeader(sampleRate, samples * AU_SAMPLE_BYTES), { at: 0 });
  return true;
}

function repairFlac(file: StagedFile): boolean {
  const size = file.getSize();
  const from = Math.max(0, size - TAIL_BYTES);
  const tail = bytesOf(file, from, size - from);
  const last = findLastFrame(tail);
  if (!last) return false;
  const isWhole = crc16(tail.subarray(last.at)) === 0;
  if (!isWhole) file.truncate(from + last.at);
  const samples = last.number * FLAC_BLOCK_SIZE + (isWhole ? last.samples : 0);
  const facts = viewOf(file, SAMPLES_AT, 5);
  facts.setUint8(0, (facts.getUint8(0) & 0xf0) | Math.floor(samples / 2 ** 32));
  facts.setUint32(1, samples % 2 ** 32);
  file.write(new Uint8Array(facts.buffer), { at: SAMPLES_AT });
  return samples > 0;
}

interface Frame {
  readonly at: number;
  readonly number: number;
  readonly samples: number;
}

function findLastFrame(bytes: Uint8Array): Frame | undefined {
  for (let at = bytes.length - 6; at >= 0; at--) {
    const isHead = bytes[at] === 0xff && bytes[at + 1] === 0xf8 && bytes[at + 3] === ONE_VOICE;
    const frame = isHead ? readFrameHeader(bytes, at) : undefined;
    if (frame) return frame;
  }
  return undefined;
}

/** Undefined if the sound only looks like a header: each one has a checksum. */
function readFrameHeader(bytes: Uint8Array, at: number): Frame | undefined {
  const first = bytes[at + 4] ?? 0;
  const length = first < 0x80 ? 1 : Math.clz32(~(first << 24));
  let number = first < 0x80 ? first : first & (0x7f >> length);
  for (let index = 1; index < length; index++) number = number * 64 + ((bytes[at + 4 + index] ?? 0) & 0x3f);
  const isFull = bytes[at + 2] === 0xc0;
  const sizeAt = at + 4 + length;
  const end = isFull ? sizeAt : sizeAt + 2;
  if (end >= bytes.length || crc8(bytes.subarray(at, end)) !== bytes[end]) return undefined;
  const samples = isFull ? FLAC_BLOCK_SIZE : (bytes[sizeAt] ?? 0) * 256 + (bytes[sizeAt + 1] ?? 0) + 1;
  return { at, number, samples };
}

const viewOf = (file: StagedFile, at: number, length: number) => new DataView(bytesOf(file, at, length).buffer);

function bytesOf(file: StagedFile, at: number, length: number): Uint8Array<ArrayBuffer> {
  const bytes = new Uint8Array(length);
  file.read(bytes, { at });
  return bytes;
}
