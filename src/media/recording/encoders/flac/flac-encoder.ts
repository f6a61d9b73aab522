// Lossless encoding to about half the size of the samples. Supports one channel with 24 bits per sample, and uses only
// the fixed predictors.
import { toPcm24 } from '../pcm.ts';
import type { Bytes, EncoderOptions, RecordingEncoder } from '../types.ts';
import { BitWriter } from './bit-writer.ts';
import { crc16, crc8 } from './checksums.ts';
import { forEachPart, planRice, type RicePlan } from './plan-rice.ts';

export const FLAC_BLOCK_SIZE = 4_096;
export const STREAM_INFO_AT = 8;
const SAMPLE_BITS = 24;
/** Part of each frame's header: one channel with 24 bits. */
export const ONE_VOICE = 0x0c;
const MAX_PREDICTOR_ORDER = 4;
/** Players show this name. Our files have always used it. */
const VENDOR = 'Sarvik';

interface StreamInfo {
  readonly sampleRate: number;
  readonly samples: number;
  readonly smallestFrame: number;
  readonly largestFrame: number;
}

export function flacEncoder({ sampleRate, title }: EncoderOptions): RecordingEncoder {
  const block = new Int32Array(FLAC_BLOCK_SIZE);
  let filled = 0;
  let frames = 0;
  let info: StreamInfo = { sampleRate, samples: 0, smallestFrame: 0, largestFrame: 0 };

  const endBlock = (): Bytes => {
    const frame = encodeFrame(block.subarray(0, filled), frames++);
    info = {
      sampleRate,
      samples: info.samples + filled,
      smallestFrame: Math.min(info.smallestFrame || Infinity, frame.length),
      largestFrame: Math.max(info.largestFrame, frame.length),
    };
    filled = 0;
    return frame;
  };

  return {
    start: () => streamHead(info, title),
    write(samples) {
      const done: Bytes[] = [];
      for (const sample of samples) {
        block[filled++] = toPcm24(sample);
        if (filled === FLAC_BLOCK_SIZE) done.push(endBlock());
      }
      return done;
    },
    finish() {
      const tail = filled > 0 ? endBlock() : undefined;
      return { ...(tail && { tail }), patch: { at: STREAM_INFO_AT, bytes: streamInfo(info) } };
    },
  };
}

function streamHead(info: StreamInfo, title: string): Bytes {
  const vendor = new TextEncoder().encode(VENDOR);
  const comment = new TextEncoder().encode(`TITLE=${title}`);
  const comments = new DataView(new ArrayBuffer(12 + vendor.length + comment.length));
  const bytes = new Uint8Array(comments.buffer);
  comments.setUint32(0, vendor.length, true);
  bytes.set(vendor, 4);
  comments.setUint32(4 + vendor.length, 1, true);
  comments.setUint32(8 + vendor.length, comment.length, true);
  bytes.set(comment, 12 + vendor.length);

  const head = new BitWriter(46 + bytes.length);
  head.writeBytes(new TextEncoder().encode('fLaC'));
  head.write(0, 8); // The stream's properties.
  head.write(34, 24);
  head.writeBytes(streamInfo(info));
  head.write(0x84, 8); // Comments, which are the last block before the frames.
  head.write(bytes.length, 24);
  head.writeBytes(bytes);
  return head.peek().slice();
}

function streamInfo({ sampleRate, samples, smallestFrame, largestFrame }: StreamInfo): Bytes {
  const info = new BitWriter(34);
  info.write(FLAC_BLOCK_SIZE, 16);
  info.write(FLAC_BLOCK_SIZE, 16);
  info.write(smallestFrame, 24);
  info.write(largestFrame, 24);
  info.write(sampleRate, 20);
  info.write(0, 3); // One channel.
  info.write(SAMPLE_BITS - 1, 5);
  info.write(Math.floor(samples / 2 ** 32), 4);
  info.write(samples, 32);
  for (let word = 0; word < 4; word++) info.write(0, 32); // No checksum of the samples.
  return info.peek().slice();
}

function encodeFrame(block: Int32Array, number: number): Bytes {
  const frame = new BitWriter(3 * block.length + 64);
  const isFull = block.length === FLAC_BLOCK_SIZE;
  frame.write(0xff_f8, 16); // All blocks have the same length, except the last one.
  frame.write(isFull ? 0xc0 : 0x70, 8);
  frame.write(ONE_VOICE, 8);
  frame.writeBytes(frameNumber(number));
  if (!isFull) frame.write(block.length - 1, 16);
  frame.write(crc8(frame.peek()), 8);
  writeSubframe(frame, block);
  frame.alignToByte();
  frame.write(crc16(frame.peek()), 16);
  return frame.peek().slice();
}

/** Encoded like a character in UTF-8, but with room for larger numbers. */
function frameNumber(number: number): number[] {
  if (number < 0x80) return [number];
  let length = 2;
  while (number >= 2 ** (5 * length + 1)) length++;
  const bytes: number[] = [];
  let rest = number;
  for (let index = 1; index < length; index++) {
    bytes.unshift(0x80 | (rest % 64));
    rest = Math.floor(rest / 64);
  }
  return [((0xff_00 >> length) & 0xff) | rest, ...bytes];
}

function writeSubframe(frame: BitWriter, block: Int32Array): void {
  const first = block[0] ?? 0;
  if (block.every((sample) => sample === first)) {
    frame.write(0x00, 8);
    frame.write(first, SAMPLE_BITS);
    return;
  }
  const { order, folded, plan, bits } = planPrediction(block);
  if (bits >= SAMPLE_BITS * block.length) {
    frame.write(0x02, 8);
    for (const sample of block) frame.write(sample, SAMPLE_BITS);
    return;
  }
  frame.write((0b001000 | order) << 1, 8);
  for (const sample of block.subarray(0, order)) frame.write(sample, SAMPLE_BITS);
  frame.write(0b01, 2); // Parameters have 5 bits.
  frame.write(plan.partitionOrder, 4);
  forEachPart(folded.length, order, plan.partitionOrder, (part, from, to) => {
    const parameter = plan.parameters[part] ?? 0;
    frame.write(parameter, 5);
    for (let index = from; index < to; index++) frame.writeRice(folded[index] ?? 0, parameter);
  });
}

interface Prediction {
  readonly order: number;
  readonly folded: Int32Array;
  readonly plan: RicePlan;
  readonly bits: number;
}

function planPrediction(block: Int32Array): Prediction {
  let residual = block;
  let best = predictionOf(residual, 0);
  for (let order = 1; order <= Math.min(MAX_PREDICTOR_ORDER, block.length - 1); order++) {
    // Each predictor's residual contains the differences within the previous one.
    const before = residual;
    residual = before.subarray(1).map((value, index) => value - (before[index] ?? 0));
    const next = predictionOf(residual, order);
    if (next.bits < best.bits) best = next;
  }
  return best;
}

function predictionOf(residual: Int32Array, order: number): Prediction {
  const folded = residual.map((value) => (value >= 0 ? 2 * value : -2 * value - 1));
  const plan = planRice(folded, order);
  return { order, folded, plan, bits: plan.bits + SAMPLE_BITS * order };
}
