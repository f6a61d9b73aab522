import { textAt, wordSet } from '../bytes.ts';
import { cleanIccProfile } from '../pictures/icc-profile.ts';
import { gapsBetween, type Range } from '../ranges.ts';
import { blankBoxInPlace, findChildBox, type IsoBox, parseIsoBoxes, readIsoBox } from './iso-boxes.ts';
import { sampleRanges } from './sample-ranges.ts';

/** Boxes that are needed to play a movie ("moov") or one of its fragments ("moof"). All others are blanked. */
const KEPT_CHILDREN: Readonly<Record<string, ReadonlySet<string>>> = {
  moov: wordSet('mvhd iods trak mvex'),
  mvex: wordSet('mehd trex trep leva'),
  trak: wordSet('tkhd tref edts tapt mdia'),
  edts: new Set(['elst']),
  mdia: wordSet('mdhd hdlr elng minf'),
  minf: wordSet('vmhd smhd hdlr dinf stbl'),
  dinf: new Set(['dref']),
  stbl: wordSet('stsd stts ctts cslg stss stps stsh stsc stsz stz2 stco co64 sdtp sbgp sgpd subs saiz saio'),
  moof: new Set(['mfhd', 'traf']),
  traf: wordSet('tfhd tfdt trun sdtp sbgp sgpd subs saiz saio senc'),
};

/**
 * Video, image sequences, sound, and auxiliary images such as depth maps. Cameras write locations and movements into
 * tracks of many other types, even subtitles.
 */
const KEPT_TRACKS: ReadonlySet<string | undefined> = new Set(['vide', 'pict', 'soun', 'auxv']);

/** Even hours of video have fewer chunks. */
const MAX_CHUNKS = 2_000_000;

export interface CleanMovie {
  /** Positions in the file of the samples that are played. */
  readonly playedRanges: readonly Range[];
  /** Positions of the samples of removed tracks. */
  readonly droppedRanges: readonly Range[];
  readonly playedTracks: number;
  readonly droppedTracks: number;
}

/**
 * Overwrites everything in a movie or fragment that isn't needed for video and sound. Throws a `RangeError` if its
 * boxes are inconsistent.
 */
export function cleanMovieBox(bytes: Uint8Array, movie: IsoBox): CleanMovie {
  const playedRanges: Range[] = [];
  const droppedRanges: Range[] = [];
  const tracks = parseIsoBoxes(bytes, movie.body, movie.end).filter(({ type }) => type === 'trak');
  let playedTracks = 0;
  for (const track of tracks) {
    const handler = trackHandlerType(bytes, track);
    const isPlayed = KEPT_TRACKS.has(handler);
    const table = findBox(bytes, track, ['mdia', 'minf', 'stbl']);
    for (const range of table ? sampleRanges(bytes, table) : []) (isPlayed ? playedRanges : droppedRanges).push(range);
    if (playedRanges.length + droppedRanges.length > MAX_CHUNKS) throw new RangeError('too many chunks');
    if (isPlayed) {
      playedTracks++;
      const description = table && findChildBox(bytes, table, 'stsd');
      if (description) cleanSampleEntries(bytes, description, handler !== 'soun');
    } else {
      blankBoxInPlace(bytes, track);
    }
  }
  cleanContainer(bytes, movie);
  return { playedRanges, droppedRanges, playedTracks, droppedTracks: tracks.length - playedTracks };
}

/** Parts of the media data that nothing plays. Cameras store locations there too. */
export function unplayedRanges(
  { playedRanges, droppedRanges }: Pick<CleanMovie, 'playedRanges' | 'droppedRanges'>,
  mediaData: readonly Range[],
  fileSize: number,
): Range[] {
  const unplayed = gapsBetween(playedRanges, 0, fileSize);
  // The length of a played range can be an estimate, which must not protect a removed one after it.
  const played = gapsBetween([...unplayed, ...droppedRanges], 0, fileSize);
  return gapsBetween([...played, ...gapsBetween(mediaData, 0, fileSize)], 0, fileSize);
}

function trackHandlerType(bytes: Uint8Array, track: IsoBox): string | undefined {
  const handler = findBox(bytes, track, ['mdia', 'hdlr']);
  return handler && textAt(bytes, handler.body + 8, 4);
}

function findBox(bytes: Uint8Array, from: IsoBox, path: readonly string[]): IsoBox | undefined {
  let found: IsoBox | undefined = from;
  for (const type of path) found &&= findChildBox(bytes, found, type);
  return found;
}

// The recursion ends for every file, because none of these boxes can contain one of its own type.
function cleanContainer(bytes: Uint8Array, container: IsoBox): void {
  for (const box of parseIsoBoxes(bytes, container.body, container.end)) {
    if (!KEPT_CHILDREN[container.type]!.has(box.type)) blankBoxInPlace(bytes, box);
    else if (Object.hasOwn(KEPT_CHILDREN, box.type)) cleanContainer(bytes, box);
    else cleanLeaf(bytes, box);
  }
}

function cleanLeaf(bytes: Uint8Array, { type, body, end }: IsoBox): void {
  const blank = (from: number, to: number) => bytes.fill(0, Math.min(from, end), Math.min(to, end));
  if (type === 'mvhd' || type === 'tkhd' || type === 'mdhd') {
    // Dates of creation and modification. Version 1 uses longer fields.
    blank(body + 4, body + (bytes[body] === 1 ? 20 : 12));
  } else if (type === 'hdlr') {
    blank(body + 12, end); // The manufacturer, and a name that often contains the model.
  } else if (type === 'dref') {
    // The media data is in this file. References to other files contain names of disks and folders.
    for (const reference of parseIsoBoxes(bytes, body + 8, end)) bytes.fill(0, reference.body + 4, reference.end);
  }
}

/** Fixed fields of a video's description, such as width and height. Its boxes come after them. */
const VIDEO_ENTRY_BYTES = 78;

function cleanSampleEntries(bytes: Uint8Array, description: IsoBox, isVideo: boolean): void {
  for (const { body, end } of parseIsoBoxes(bytes, description.body + 8, description.end)) {
    if (end - body < (isVideo ? VIDEO_ENTRY_BYTES : 16)) continue;
    bytes.fill(0, body + 12, body + 16); // The manufacturer.
    if (!isVideo) continue;
    bytes.fill(0, body + 42, body + 74); // The name of the encoder.
    // QuickTime may end the list with four bytes that aren't a box.
    let box = readIsoBox(bytes, body + VIDEO_ENTRY_BYTES, end);
    for (; box; box = readIsoBox(bytes, box.end, end)) {
      if (box.type === 'colr') cleanColourBox(bytes, box);
      else if (UNNEEDED_BY_VIDEO.has(box.type)) blankBoxInPlace(bytes, box);
    }
  }
}

const UNNEEDED_BY_VIDEO = wordSet('uuid udta meta free skip');

/** Colours are defined by numbers, or by a profile that also names a device. */
export function cleanColourBox(bytes: Uint8Array, { body, end }: IsoBox): void {
  if (!['prof', 'rICC'].includes(textAt(bytes, body, 4))) return;
  bytes.set(cleanIccProfile(bytes.subarray(body + 4, end)) ?? new Uint8Array(end - body - 4), body + 4);
}
