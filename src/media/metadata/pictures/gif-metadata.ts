import { type Bytes, joinBytes, textAt } from '../bytes.ts';
import { MAX_PARTS, type Range } from '../ranges.ts';

export interface GifBlock extends Range {
  readonly kind: 'picture' | 'extension' | 'trailer';
  /** The type of an extension. */
  readonly label?: number;
  /** Identifies an application extension. */
  readonly application?: string;
}

const SCREEN_DESCRIPTOR_BYTES = 13;
const PICTURE_DESCRIPTOR_BYTES = 10;

const EXTENSION = 0x21;
const PICTURE = 0x2c;
const TRAILER = 0x3b;

const PLAIN_TEXT = 1;
const GRAPHIC_CONTROL = 249;
const APPLICATION = 255;
/** These extensions tell how often an animation repeats. */
const LOOP_APPLICATIONS: readonly (string | undefined)[] = ['NETSCAPE2.0', 'ANIMEXTS1.0'];

export const isGif = (bytes: Uint8Array): boolean => /^GIF8[79]a$/.test(textAt(bytes, 0, 6));

/** All blocks after the global colour table. Undefined if the file has no end. */
function parseGifBlocks(bytes: Uint8Array): { readonly headerEnd: number; readonly blocks: GifBlock[] } | undefined {
  if (!isGif(bytes) || bytes.length < SCREEN_DESCRIPTOR_BYTES) return undefined;
  const headerEnd = SCREEN_DESCRIPTOR_BYTES + colourTableBytes(bytes[10]!);
  const blocks: GifBlock[] = [];
  let start = headerEnd;
  while (start < bytes.length && blocks.length < MAX_PARTS) {
    const block = readBlock(bytes, start);
    if (!block) return undefined;
    blocks.push(block);
    if (block.kind === 'trailer') return { headerEnd, blocks };
    start = block.end;
  }
  return undefined;
}

/** Keeps images, their timing and the number of repetitions. */
function isKeptGifBlock({ kind, label, application }: GifBlock): boolean {
  if (kind !== 'extension' || label === GRAPHIC_CONTROL || label === PLAIN_TEXT) return true;
  return label === APPLICATION && LOOP_APPLICATIONS.includes(application);
}

export function stripGifMetadata(bytes: Uint8Array): Bytes | undefined {
  const parsed = parseGifBlocks(bytes);
  return (
    parsed &&
    joinBytes([
      bytes.subarray(0, parsed.headerEnd),
      ...parsed.blocks.filter(isKeptGifBlock).map(({ start, end }) => bytes.subarray(start, end)),
    ])
  );
}

function readBlock(bytes: Uint8Array, start: number): GifBlock | undefined {
  const introducer = bytes[start];
  if (introducer === TRAILER) return { kind: 'trailer', start, end: start + 1 };
  if (introducer === EXTENSION) {
    const end = endOfSubBlocks(bytes, start + 2);
    const label = bytes[start + 1];
    const application = label === APPLICATION && bytes[start + 2] === 11 ? textAt(bytes, start + 3, 11) : undefined;
    return end === undefined ? undefined : { kind: 'extension', label, application, start, end };
  }
  const flags = bytes[start + PICTURE_DESCRIPTOR_BYTES - 1];
  if (introducer !== PICTURE || flags === undefined) return undefined;
  // The colours are followed by the size of the first code, and then the data.
  const end = endOfSubBlocks(bytes, start + PICTURE_DESCRIPTOR_BYTES + colourTableBytes(flags) + 1);
  return end === undefined ? undefined : { kind: 'picture', start, end };
}

const colourTableBytes = (flags: number): number => (flags & 0x80 ? 3 * 2 ** ((flags & 7) + 1) : 0);

/** The first byte of each block is its length. An empty block is the last one. */
function endOfSubBlocks(bytes: Uint8Array, from: number): number | undefined {
  let at = from;
  while (at < bytes.length) {
    const length = bytes[at]!;
    at += 1 + length;
    if (length === 0) return at;
  }
  return undefined;
}
