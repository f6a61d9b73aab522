import {
  blankElement,
  type EbmlElement,
  parseEbmlElements,
  readEbmlElement,
  readVint,
  voidHeader,
} from '../boxes/ebml-elements.ts';
import { cleanRange, createFileReader, isBlank, type Patch, patchFile } from './patch-file.ts';

const FILE_HEADER = 0x1a45dfa3;
const SEGMENT = 0x18538067;
const CLUSTER = 0x1f43b675;
const INFO = 0x1549a966;
const TRACKS = 0x1654ae6b;
const SIMPLE_BLOCK = 0xa3;
const BLOCK_GROUP = 0xa0;
const CHECKSUM = 0xbf;
const VOID = 0xec;

/** The file header, seek tables, and the time, position and length of a cluster. */
const KEPT_ELEMENTS: ReadonlySet<number> = new Set([FILE_HEADER, 0x114d9b74, 0x1c53bb6b, 0xe7, 0xa7, 0xab]);
/** Tags, attachments, chapters, silent tracks, padding, and checksums, which become invalid. */
const BLANKED_ELEMENTS: ReadonlySet<number> = new Set([0x1254c367, 0x1941a469, 0x1043a770, 0x5854, VOID, CHECKSUM]);

/** The time unit of the file, and its duration. */
const KEPT_INFO: ReadonlySet<number> = new Set([0x2ad7b1, 0x4489]);
/** Every file must name the programs that wrote it, so these fields stay, but are emptied. */
const EMPTIED_INFO: ReadonlySet<number> = new Set([0x4d80, 0x5741]);

const TRACK = 0xae;
const TRACK_NUMBER = 0xd7;
const TRACK_TYPE = 0x83;
const PLAYED_TYPES: ReadonlySet<number> = new Set([1, 2]); // Video and sound.
/** The names of the track and its encoder, where to get the encoder, and attached files. */
const UNNEEDED_BY_TRACK: ReadonlySet<number> = new Set([
  0x536e,
  0x258688,
  0x3a9697,
  0x3b4040,
  0x26b240,
  0x7446,
  VOID,
  CHECKSUM,
]);

const BLOCK = 0xa1;
/** A group begins with its block, or with a few small numbers. */
const GROUP_HEAD_BYTES = 64;

export const isMatroska = (head: Uint8Array): boolean => readEbmlElement(head, 0, head.length)?.id === FILE_HEADER;

/**
 * A WebM or Matroska file without tags, attachments, titles, dates, and tracks other than video and sound. Nothing
 * moves. May reject with a `RangeError` if the file is inconsistent.
 */
export async function stripMatroska(file: File): Promise<File | undefined> {
  const read = createFileReader(file);
  const patches: Patch[] = [];
  const playedTracks = new Set<number>();
  let end = file.size;
  let at = 0;
  while (at < end) {
    const head = await read(at, GROUP_HEAD_BYTES);
    const element = readEbmlElement(head, 0, end, at);
    // These two contain all other elements, which are read one by one. In live recordings, they have no length.
    if (element?.id === SEGMENT || element?.id === CLUSTER) {
      if (element.id === SEGMENT) end = Math.min(end, element.end);
      at = element.body;
      continue;
    }
    const isMedia = element?.id === SIMPLE_BLOCK || element?.id === BLOCK_GROUP;
    // A recording can break off within a block. Any other element that doesn't fit or is unknown isn't part of the
    // video.
    if (!element?.isSized || (element.end > end && !isMedia) || !(isMedia || isKnown(element.id))) break;
    const range = { start: at, end: Math.min(element.end, end) };
    at = range.end;
    const headerBytes = element.body - element.start;
    if (element.id === INFO) {
      await cleanRange(read, range, patches, (bytes) => cleanInfo(bytes, headerBytes));
    } else if (element.id === TRACKS) {
      await cleanRange(read, range, patches, (bytes) => cleanTracks(bytes, headerBytes, playedTracks));
    } else if (isMedia ? !playedTracks.has(trackOfBlock(head, element)) : !KEPT_ELEMENTS.has(element.id)) {
      const isEmpty = element.id === VOID && (await isBlank(read, { start: element.body, end: range.end }));
      if (!isEmpty) patches.push({ ...range, bytes: voidHeader(range) });
    }
  }
  return playedTracks.size > 0 ? patchFile(file, patches, at) : undefined;
}

const isKnown = (id: number): boolean =>
  id === INFO || id === TRACKS || KEPT_ELEMENTS.has(id) || BLANKED_ELEMENTS.has(id);

function cleanInfo(bytes: Uint8Array, body: number): void {
  for (const element of parseEbmlElements(bytes, body, bytes.length)) {
    if (EMPTIED_INFO.has(element.id)) bytes.fill(0, element.body, element.end);
    else if (!KEPT_INFO.has(element.id)) blankElement(bytes, element);
  }
}

function cleanTracks(bytes: Uint8Array, body: number, playedTracks: Set<number>): void {
  for (const track of parseEbmlElements(bytes, body, bytes.length)) {
    const fields = track.id === TRACK ? parseEbmlElements(bytes, track.body, track.end) : [];
    const numberOf = (id: number) =>
      readUint(
        bytes,
        fields.find((field) => field.id === id),
      );
    if (!PLAYED_TYPES.has(numberOf(TRACK_TYPE))) {
      blankElement(bytes, track);
      continue;
    }
    playedTracks.add(numberOf(TRACK_NUMBER));
    for (const field of fields) if (UNNEEDED_BY_TRACK.has(field.id)) blankElement(bytes, field);
  }
}

const readUint = (bytes: Uint8Array, element: EbmlElement | undefined): number =>
  element ? bytes.subarray(element.body, element.end).reduce((value, byte) => value * 256 + byte, 0) : 0;

/** `head` begins with the element. Returns -1 if it contains no block. */
function trackOfBlock(head: Uint8Array, { id, start, body }: EbmlElement): number {
  let at = body - start;
  while (id === BLOCK_GROUP) {
    const field = readEbmlElement(head, at, head.length);
    if (!field) return -1;
    at = field.id === BLOCK ? field.body : field.end;
    if (field.id === BLOCK) break;
  }
  return readVint(head, at);
}
