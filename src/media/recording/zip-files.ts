// Packs several files into an archive. It refers to the existing data, so it needs no space of its own, however long
// the files are.

export interface ZippedFile {
  /** Includes the folders, separated by slashes. */
  readonly path: string;
  readonly content: Blob;
}

type Field = readonly [bytes: 2 | 4 | 8, value: number];
const u16 = (...values: readonly number[]): readonly Field[] => values.map((value) => [2, value]);
const u32 = (...values: readonly number[]): readonly Field[] => values.map((value) => [4, value]);
const u64 = (...values: readonly number[]): readonly Field[] => values.map((value) => [8, value]);

/** The first version with 64-bit numbers, which allow an archive of any size. */
const VERSION = 45;
const NAMES_IN_UTF8 = 0x08_00;
/** Sound hardly gets smaller. */
const NOT_COMPRESSED = 0;
/** The number doesn't fit here, and follows in a longer field. */
const ELSEWHERE = 0xff_ff_ff_ff;

export async function zipFiles(files: readonly ZippedFile[], date: Date): Promise<Blob> {
  const parts: BlobPart[] = [];
  const index: BlobPart[] = [];
  let [length, indexLength] = [0, 0];
  for (const { path, content } of files) {
    const name = new TextEncoder().encode(path);
    const facts = [
      ...u16(VERSION, NAMES_IN_UTF8, NOT_COMPRESSED, ...dosTime(date)),
      ...u32(await crc32(content), ELSEWHERE, ELSEWHERE),
      ...u16(name.length),
    ];
    const sizes = u64(content.size, content.size);
    const before = [pack(u32(0x04_03_4b_50), facts, u16(20)), name, pack(u16(1, 16), sizes)];
    const entry = [
      pack(u32(0x02_01_4b_50), u16(VERSION), facts, u16(28, 0, 0, 0), u32(0, ELSEWHERE)),
      name,
      pack(u16(1, 24), sizes, u64(length)),
    ];
    parts.push(...before, content);
    index.push(...entry);
    length += lengthOf(before) + content.size;
    indexLength += lengthOf(entry);
  }
  const { length: count } = files;
  const end = pack(
    u32(0x06_06_4b_50),
    u64(44),
    u16(VERSION, VERSION),
    u32(0, 0),
    u64(count, count, indexLength, length),
    u32(0x07_06_4b_50, 0),
    u64(length + indexLength),
    u32(1),
    u32(0x06_05_4b_50),
    u16(0, 0, count, count),
    u32(indexLength, ELSEWHERE),
    u16(0),
  );
  return new Blob([...parts, ...index, end]);
}

const lengthOf = (pieces: readonly Uint8Array[]): number => pieces.reduce((sum, { length }) => sum + length, 0);

function pack(...lists: readonly (readonly Field[])[]): Uint8Array<ArrayBuffer> {
  const fields = lists.flat();
  const view = new DataView(new ArrayBuffer(fields.reduce((sum, [bytes]) => sum + bytes, 0)));
  let at = 0;
  for (const [bytes, value] of fields) {
    if (bytes === 2) view.setUint16(at, value, true);
    if (bytes === 4) view.setUint32(at, value, true);
    if (bytes === 8) view.setBigUint64(at, BigInt(value), true);
    at += bytes;
  }
  return new Uint8Array(view.buffer);
}

/** In local time, in steps of two seconds. */
const dosTime = (date: Date): readonly [time: number, day: number] => [
  (date.getHours() << 11) | (date.getMinutes() << 5) | (date.getSeconds() >> 1),
  ((date.getFullYear() - 1980) << 9) | ((date.getMonth() + 1) << 5) | date.getDate(),
];

const CRC_TABLE = Uint32Array.from({ length: 256 }, (_, byte) => {
  let crc = byte;
  for (let bit = 0; bit < 8; bit++) crc = crc & 1 ? (crc >>> 1) ^ 0xed_b8_83_20 : crc >>> 1;
  return crc;
});

/** Reads the file in parts, so that the page stays responsive. */
async function crc32(content: Blob): Promise<number> {
  let crc = ~0;
  const reader = content.stream().getReader();
  for (let piece = await reader.read(); !piece.done; piece = await reader.read()) {
    for (const byte of piece.value) crc = (crc >>> 8) ^ (CRC_TABLE[(crc ^ byte) & 0xff] ?? 0);
  }
  return ~crc >>> 0;
}
