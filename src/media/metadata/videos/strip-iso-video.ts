import { type CleanMovie, cleanMovieBox, unplayedRanges } from '../boxes/movie-metadata.ts';
import { BOX_HEADER_BYTES, readIsoBox } from '../boxes/iso-boxes.ts';
import { textAt, textBytes, wordSet } from '../bytes.ts';
import type { Range } from '../ranges.ts';
import { cleanRange, createFileReader, isBlank, type Patch, patchFile } from './patch-file.ts';

/** Top-level boxes that are needed for playing. */
const KEPT_BOXES = wordSet('ftyp styp moov moof mdat mfra sidx ssix pdin');
const SPACE: ReadonlySet<string> = new Set(['free', 'skip', 'wide']);
const OTHER_STARTS = wordSet('pnot uuid udta meta');

const MAX_BOXES = 1_000_001;

export function isIsoVideo(head: Uint8Array): boolean {
  const type = textAt(head, 4, 4);
  return KEPT_BOXES.has(type) || SPACE.has(type) || OTHER_STARTS.has(type);
}

/**
 * An MP4 or MOV in which everything except video, sound and timing is overwritten. Nothing moves, so the file's own
 * index stays valid. If the file is inconsistent, resolves to undefined or rejects with a `RangeError`.
 */
export async function stripIsoVideo(file: File): Promise<File | undefined> {
  const read = createFileReader(file);
  const patches: Patch[] = [];
  const mediaData: Range[] = [];
  let movie: CleanMovie | undefined;
  let isFragmented = false;
  let at = 0;
  for (let boxes = 0; at < file.size; boxes++) {
    const head = await read(at, BOX_HEADER_BYTES);
    const box = boxes < MAX_BOXES ? readIsoBox(head, 0, file.size, at) : undefined;
    // Some cameras append notes to the video, without a box.
    if (!box && movie && !KEPT_BOXES.has(textAt(head, 4, 4))) break;
    if (!box) return undefined;
    at = box.end;
    const headerBytes = box.body - box.start;
    const content = { start: box.body, end: box.end };
    if (box.type === 'mdat') {
      mediaData.push(content);
    } else if (box.type === 'ftyp') {
      await cleanRange(read, content, patches, cleanBrands);
    } else if (box.type === 'moov' || box.type === 'moof') {
      const cleaned = await cleanRange(read, box, patches, (bytes) =>
        cleanMovieBox(bytes, { type: box.type, start: 0, body: headerBytes, end: bytes.length }),
      );
      if (box.type === 'moof') isFragmented = true;
      else if (movie) return undefined;
      else movie = cleaned;
    } else if (!KEPT_BOXES.has(box.type) && !(SPACE.has(box.type) && (await isBlank(read, content)))) {
      const header = head.slice(0, headerBytes);
      header.set(textBytes('free'), 4);
      patches.push({ start: box.start, end: box.end, bytes: header });
    }
  }
  if (!movie?.playedTracks) return undefined;
  // Finding the samples of a removed track would mean reading every fragment.
  if (isFragmented) return movie.droppedTracks > 0 ? undefined : patchFile(file, patches, at);
  return patchFile(file, [...patches, ...unplayedRanges(movie, mediaData, file.size)], at);
}

/** Brands that tell how to play a file. Camera manufacturers add their own. */
const GENERAL_BRAND =
  /^(?:iso.|mp4[12]|mp71|avc1|hvc1|hev1|av01|qt {2}|M4[AV].|3g[2gp].|dash|msdh|msix|cmf.|mif1|msf1|heic|hevc|avi[fs]|\0{4})$/s;

function cleanBrands(bytes: Uint8Array): void {
  for (let at = 0; at + 4 <= bytes.length; at += 4) {
    const isVersion = at === 4;
    if (!isVersion && !GENERAL_BRAND.test(textAt(bytes, at, 4))) bytes.set(textBytes('mp42'), at);
  }
}
