import { textAt, viewOf } from '../bytes.ts';
import type { Range } from '../ranges.ts';
import { type IsoBox, parseIsoBoxes } from './iso-boxes.ts';

/**
 * Positions of a track's samples in the file, by chunk, according to its sample table ("stbl"). Throws a `RangeError`
 * if the table is inconsistent.
 */
export function sampleRanges(bytes: Uint8Array, table: IsoBox): Range[] {
  const view = viewOf(bytes);
  const boxes = new Map(parseIsoBoxes(bytes, table.body, table.end).map((box) => [box.type, box]));
  const chunkStarts = readChunkStarts(view, boxes);
  if (chunkStarts.length === 0) return [];
  const sizes = readSampleSizes(view, boxes);
  const description = boxes.get('stsd');
  const bytesPerSample = Math.max(sizes.everySize, description ? soundSampleBytes(bytes, description) : 0);

  const runs = readTable(view, boxes.get('stsc'), 4, 12);
  const ranges: Range[] = [];
  let sample = 0;
  for (let run = 0; run < runs.count; run++) {
    const at = runs.start + run * 12;
    const firstChunk = view.getUint32(at) - 1;
    const perChunk = view.getUint32(at + 4);
    const endChunk = run + 1 < runs.count ? view.getUint32(at + 12) - 1 : chunkStarts.length;
    if (firstChunk < 0 || endChunk < firstChunk || endChunk > chunkStarts.length) throw new RangeError('no such chunk');
    for (let chunk = firstChunk; chunk < endChunk; chunk++) {
      const start = chunkStarts[chunk]!;
      if (sample + perChunk > sizes.count) throw new RangeError('no such sample');
      let length = sizes.everySize ? Math.ceil(perChunk * bytesPerSample) : 0;
      if (!sizes.everySize) for (let index = sample; index < sample + perChunk; index++) length += sizes.sizeOf(index);
      sample += perChunk;
      if (length > 0) ranges.push({ start, end: start + length });
    }
  }
  return ranges;
}

type Boxes = ReadonlyMap<string, IsoBox>;

function readChunkStarts(view: DataView, boxes: Boxes): number[] {
  const long = boxes.get('co64');
  const width = long ? 8 : 4;
  const { start, count } = readTable(view, long ?? boxes.get('stco'), 4, width);
  return Array.from({ length: count }, (_, index) =>
    long ? Number(view.getBigUint64(start + index * 8)) : view.getUint32(start + index * 4),
  );
}

interface SampleSizes {
  readonly count: number;
  /** The size of all samples if it is the same, otherwise 0. */
  readonly everySize: number;
  sizeOf(sample: number): number;
}

function readSampleSizes(view: DataView, boxes: Boxes): SampleSizes {
  const sizes = boxes.get('stsz');
  const everySize = sizes ? view.getUint32(sizes.body + 4) : 0;
  if (everySize) return { count: view.getUint32(sizes!.body + 8), everySize, sizeOf: () => everySize };
  if (sizes) {
    const { start, count } = readTable(view, sizes, 8, 4);
    return { count, everySize, sizeOf: (sample) => view.getUint32(start + sample * 4) };
  }
  const compact = boxes.get('stz2');
  const bits = compact ? view.getUint8(compact.body + 7) : 0;
  if (bits !== 8 && bits !== 16) throw new RangeError('unknown sample sizes');
  const { start, count } = readTable(view, compact, 8, bits / 8);
  return {
    count,
    everySize,
    sizeOf: (sample) => (bits === 8 ? view.getUint8(start + sample) : view.getUint16(start + sample * 2)),
  };
}

/** The rows of a table. Their count is `countAt` bytes after the start of the box. */
function readTable(
  view: DataView,
  box: IsoBox | undefined,
  countAt: number,
  rowBytes: number,
): { readonly start: number; readonly count: number } {
  if (!box) throw new RangeError('a table is missing');
  const count = view.getUint32(box.body + countAt);
  const start = box.body + countAt + 4;
  if (start + count * rowBytes > box.end) throw new RangeError('a table is too long');
  return { start, count };
}

/**
 * For uncompressed sound, QuickTime always states a sample size of one byte. The real size follows from the
 * description. Overestimating it a little does no harm. 0 for other tracks.
 */
function soundSampleBytes(bytes: Uint8Array, description: IsoBox): number {
  const entry = description.body + 16; // After the version, the count and the header of the first entry.
  const view = viewOf(bytes);
  if (entry + 28 > description.end || !SOUND_ENTRY.test(textAt(bytes, entry - 4, 4))) return 0;
  const version = view.getUint16(entry + 8);
  if (version === 1) return view.getUint32(entry + 36) / Math.max(1, view.getUint32(entry + 28));
  if (version === 2) return view.getUint32(entry + 56) / Math.max(1, view.getUint32(entry + 60));
  return Math.ceil((view.getUint16(entry + 16) * view.getUint16(entry + 18)) / 8);
}

const SOUND_ENTRY = /^(?:raw |sowt|twos|in24|in32|fl32|fl64|lpcm|ipcm|fpcm|ulaw|alaw|ima4|NONE|MAC[36]|ms..)$/s;
