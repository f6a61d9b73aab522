// Generates src/styles/emoji-font/ from its package. Run `node scripts/emoji-font.mjs` after an update. The package's
// font was made for a single browser. Others drop the variation selector for emoji (U+FE0F) when they render, and would
// split a man shrugging into a person and a symbol. Also removes the glyph names, which nothing uses.
import { copyFileSync, readFileSync, writeFileSync } from 'node:fs';
import { brotliCompressSync, brotliDecompressSync, constants } from 'node:zlib';

const PACKAGE = 'node_modules/twemoji-colr-font';
const FOLDER = 'src/styles/emoji-font';
const PICTURE_SIGN = 0xfe0f;
const HEADER_BYTES = 48;
/** The numbers of table tags in the WOFF2 format, for the tables of this font. */
const KNOWN_TAGS = { 0: 'cmap', 7: 'post', 10: 'glyf', 11: 'loca', 28: 'GSUB' };

const { flavor, tables } = readTables(readFileSync(`${PACKAGE}/twemoji.woff2`));
const dataOf = (tag) => tables.find((table) => table.tag === tag).data;
// Changes the entries of `tables` in place, so both calls of `setData` must come before
// `writeTables`. The folder has to exist already, as writing a file doesn't create it.
setData('GSUB', withPlainLigatures(dataOf('GSUB'), glyphOf(dataOf('cmap'), PICTURE_SIGN)));
setData('post', withoutNames(dataOf('post')));
writeFileSync(`${FOLDER}/twemoji.woff2`, writeTables(flavor, tables));
copyFileSync(`${PACKAGE}/LICENSE`, `${FOLDER}/LICENSE`);

/**
 * `length` is the size that the table has in the unpacked font. The directory states it separately
 * from the data, so both must change together.
 */
function setData(tag, data) {
  Object.assign(
    tables.find((table) => table.tag === tag),
    { data, length: data.length },
  );
}

/**
 * Reads the table directory, then cuts the unpacked data into tables. They lie in one compressed
 * stream without separators, in the order of the directory, so each start is the sum of the sizes
 * before it.
 */
function readTables(file) {
  let at = HEADER_BYTES;
  // Reads a number of variable length: seven bits per byte, highest first, with the top bit set on
  // all bytes but the last. The bytes 129 and 0 give 1 * 128 + 0 = 128.
  const readNumber = () => {
    let value = 0;
    let byte;
    do {
      byte = file[at++];
      value = value * 128 + (byte & 127);
    } while (byte & 128);
    return value;
  };
  const entries = Array.from({ length: file.readUInt16BE(12) }, () => {
    const flags = file[at++];
    // The low six bits number a known tag, and 63 means that four letters follow. Tables missing
    // from `KNOWN_TAGS` have no tag here, but they keep their `flags` and are written back under
    // the same number.
    const code = flags & 63;
    const name = code === 63 ? file.toString('latin1', at, (at += 4)) : undefined;
    const tag = name ?? KNOWN_TAGS[code];
    // The top two bits give the transformation. For "glyf" and "loca" 3 means none, for other
    // tables 0 does. Only a transformed table has a second number, its stored size; a wrong answer
    // here would shift all later entries.
    const isTransformed = tag === 'glyf' || tag === 'loca' ? flags >> 6 !== 3 : flags >> 6 !== 0;
    const length = readNumber();
    return { flags, name, tag, length, isTransformed, stored: isTransformed ? readNumber() : length };
  });
  const data = brotliDecompressSync(file.subarray(at));
  let start = 0;
  const withData = entries.map((entry) => ({ ...entry, data: data.subarray(start, (start += entry.stored)) }));
  return { flavor: file.readUInt32BE(4), tables: withData };
}

function writeTables(flavor, written) {
  // The reverse of `readNumber`: 128 becomes the bytes 129 and 0.
  const numberBytes = (value) => {
    const bytes = [value & 127];
    for (let rest = value >> 7; rest > 0; rest >>= 7) bytes.unshift((rest & 127) | 128);
    return bytes;
  };
  const directory = Buffer.from(
    written.flatMap(({ data, flags, isTransformed, length, name = '' }) => [
      flags,
      ...Buffer.from(name, 'latin1'),
      ...numberBytes(length),
      ...(isTransformed ? numberBytes(data.length) : []),
    ]),
  );
  const all = Buffer.concat(written.map(({ data }) => data));
  const packed = brotliCompressSync(all, {
    params: {
      [constants.BROTLI_PARAM_MODE]: constants.BROTLI_MODE_FONT,
      [constants.BROTLI_PARAM_QUALITY]: constants.BROTLI_MAX_QUALITY,
      [constants.BROTLI_PARAM_LGWIN]: constants.BROTLI_MAX_WINDOW_BITS,
      [constants.BROTLI_PARAM_SIZE_HINT]: all.length,
    },
  });
  // Fills the file up to a multiple of four bytes: 50 bytes get 2 more, and 52 get none.
  const padding = Buffer.alloc(-(HEADER_BYTES + directory.length + packed.length) & 3);
  const header = Buffer.alloc(HEADER_BYTES);
  header.write('wOF2', 'latin1');
  header.writeUInt32BE(flavor, 4);
  header.writeUInt32BE(HEADER_BYTES + directory.length + packed.length + padding.length, 8);
  header.writeUInt16BE(written.length, 12);
  // The size of the unpacked font: 12 bytes of header, then for each table 16 bytes of directory
  // and its length rounded up to a multiple of four. The header fields not written here stay zero,
  // which means no metadata and no private data.
  header.writeUInt32BE(
    written.reduce((sum, { length }) => sum + 16 + ((length + 3) & ~3), 12),
    16,
  );
  header.writeUInt32BE(packed.length, 20);
  header.writeUInt16BE(1, 24);
  return Buffer.concat([header, directory, packed, padding]);
}

/**
 * Looks through the subtable of format 12, whose groups of 12 bytes hold a first character, a last
 * one and the glyph of the first. In a group from 0xfe00 to 0xfe0f that starts at glyph 5, 0xfe0f
 * is glyph 5 + 15 = 20.
 */
function glyphOf(cmap, character) {
  const offsets = Array.from({ length: cmap.readUInt16BE(2) }, (_, index) => cmap.readUInt32BE(8 + index * 8));
  const groups = offsets.find((offset) => cmap.readUInt16BE(offset) === 12);
  for (let at = groups + 16; ; at += 12) {
    const [first, last, glyph] = [0, 4, 8].map((offset) => cmap.readUInt32BE(at + offset));
    if (character >= first && character <= last) return glyph + character - first;
  }
}

/**
 * Adds a variant without the variation selector to each emoji ligature. The font has a single lookup, which contains
 * them.
 */
function withPlainLigatures(gsub, sign) {
  const lookups = gsub.readUInt16BE(8);
  const lookup = lookups + gsub.readUInt16BE(lookups + 2);
  const table = lookup + gsub.readUInt16BE(lookup + 6);
  const sets = new Map(
    coveredGlyphs(gsub, table + gsub.readUInt16BE(table + 2)).map((first, index) => {
      const set = table + gsub.readUInt16BE(table + 6 + index * 2);
      const ligatures = numbersAt(gsub, set + 2, gsub.readUInt16BE(set)).map((offset) => {
        const [glyph, count] = numbersAt(gsub, set + offset, 2);
        // `count` includes the first glyph, which stands only in the coverage table, so one fewer
        // follows here.
        return { glyph, rest: numbersAt(gsub, set + offset + 4, count - 1) };
      });
      return [first, ligatures];
    }),
  );
  for (const [first, ligatures] of sets) {
    const known = new Set(ligatures.map(({ rest }) => rest.join()));
    // With the sign as glyph 3, the rest 3, 7, 9 gains the variant 7, 9. An empty rest is dropped,
    // since it would replace a single glyph on its own. `known` also takes in each new variant, so
    // that no sequence is added twice.
    const plain = ligatures
      .map(({ glyph, rest }) => ({ glyph, rest: rest.filter((part) => part !== sign) }))
      .filter(({ rest }) => rest.length > 0 && !known.has(rest.join()) && known.add(rest.join()));
    // The first match is used, so longer ones must come first.
    sets.set(
      first,
      [...ligatures, ...plain].toSorted((a, b) => b.rest.length - a.rest.length),
    );
  }

  // Still in the order of the old coverage table, because setting a known key doesn't move it. The
  // sets below must follow the same order, as a glyph's position in the coverage selects its set.
  const firsts = [...sets.keys()];
  const coverage = words(1, firsts.length, ...firsts);
  const coverageAt = 6 + firsts.length * 2;
  const written = [...sets.values()].map((ligatures) => {
    const parts = ligatures.map(({ glyph, rest }) => words(glyph, rest.length + 1, ...rest));
    return Buffer.concat([words(parts.length, ...offsetsOf(parts, 2 + parts.length * 2)), ...parts]);
  });
  const setOffsets = offsetsOf(written, coverageAt + coverage.length);
  // Keeps all that stands before the lookup list and writes the rest anew: a list of one lookup,
  // of type 4 for ligatures, with one subtable. The offsets of coverage and sets count from the
  // start of that subtable.
  return Buffer.concat([
    gsub.subarray(0, lookups),
    words(1, 4, 4, 0, 1, 8),
    words(1, coverageAt, firsts.length, ...setOffsets),
    coverage,
    ...written,
  ]);
}

/**
 * Format 1 lists the glyphs one by one, format 2 has ranges of 6 bytes: 10 to 12 becomes 10, 11,
 * 12. The result keeps the table's order, which the caller uses as index of the ligature sets.
 */
function coveredGlyphs(gsub, at) {
  const [format, count] = numbersAt(gsub, at, 2);
  if (format === 1) return numbersAt(gsub, at + 4, count);
  return Array.from({ length: count }, (_, index) => numbersAt(gsub, at + 4 + index * 6, 2)).flatMap(([first, last]) =>
    Array.from({ length: last - first + 1 }, (_, index) => first + index),
  );
}

/**
 * Version 3 of this table declares that there are no glyph names, so its 32 bytes of header
 * suffice. `Buffer.from` copies them, which leaves the unpacked font unchanged.
 */
function withoutNames(post) {
  const header = Buffer.from(post.subarray(0, 32));
  header.writeUInt32BE(0x0003_0000);
  return header;
}

function numbersAt(data, at, count) {
  return Array.from({ length: count }, (_, index) => data.readUInt16BE(at + index * 2));
}

/** Throws when a number doesn't fit into 16 bits. */
function words(...values) {
  const data = Buffer.alloc(values.length * 2);
  values.forEach((value, index) => data.writeUInt16BE(value, index * 2));
  return data;
}

/**
 * Where each part starts if they follow one another from `start`: lengths 4 and 6 from 10 on give
 * 10 and 14.
 */
function offsetsOf(parts, start) {
  let next = start;
  return parts.map(({ length }) => (next += length) - length);
}
