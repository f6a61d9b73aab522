// A rotation announces a channel's new key, or the community's new root, to all members who are to get it.
import { isHex64, type Pubkey } from '#src/core/contracts/ids.ts';
import { payloadLength } from '#src/core/nostr/nip44.ts';
import { authorityTag, parseAuthorityTag } from '../authority.ts';
import { buildStreamRumor } from '../codec/build-stream-rumor.ts';
import { ENCRYPTED_SEAL_KIND, REKEY_KIND } from '../kinds.ts';
import { parseEpoch } from '../keys/key-info.ts';
import type { EditionAuthority, Epoch, Hex64, PlainRumor, StreamRumor } from '../types.ts';
import { ROOT_SCOPE_HEX } from './key-blobs.ts';
import { parseRekeyContent, type RekeyBlob, rekeyBlobJsonSize, rekeyContent } from './rekey-content.ts';
import { singleTagValue } from './single-tag.ts';

/** Identifies the old and the new key. */
export interface RekeyStep {
  /** A channel's id, or `ROOT_SCOPE_HEX`. */
  readonly scopeHex: Hex64;
  readonly newEpoch: Epoch;
  readonly prevEpoch: Epoch;
  /** The `epochKeyCommitment` of the replaced key, in hex. */
  readonly prevCommit: Hex64;
}

/** One rumor of a rotation. Long lists of recipients are split into several. */
export interface RekeyChunk extends RekeyStep {
  readonly rotator: Pubkey;
  readonly chunkIndex: number;
  readonly chunkCount: number;
  readonly blobs: readonly RekeyBlob[];
  readonly ms: number;
  readonly severed: boolean;
  readonly authority?: EditionAuthority;
}

/** Maximum size of a rumor's JSON in bytes, so that it fits into one wrap after being encrypted twice. */
const REKEY_RUMOR_BUDGET = 28_672;
const BUDGET_STEP = 256;
/** Bytes around the encrypted text: in a seal, and in the message that sends a wrap to a relay. */
const SEAL_FRAME = 360;
const WRAP_FRAME = 500;
const ROOT_CHUNK_BLOBS = 60;
const CHANNEL_CHUNK_BLOBS = 80;
const MAX_CHUNKS = 4_294_967_295;

export interface RekeyRumorOptions {
  /** Number of chunks already published, when recipients are added to a rotation. */
  readonly startAfter?: number;
  /**
   * Numbers of published chunks that never arrived. They are reused after the new numbers, as empty chunks if no blobs
   * are left.
   */
  readonly missing?: readonly number[];
  /** Maximum size of a rumor's JSON, in bytes. */
  readonly budget?: number;
  /** Whether earlier members lose their access. Only honoured on rotations of the root. */
  readonly severed?: boolean;
}

export const buildRekeyRumors = (...rotation: Parameters<typeof rekeyRumors>): StreamRumor[] => [
  ...rekeyRumors(...rotation),
];

/** A generator, because each rumor is long and has to be hashed. */
export function* rekeyRumors(
  rotator: Pubkey,
  step: RekeyStep,
  blobs: readonly RekeyBlob[],
  ms: number,
  authority?: EditionAuthority,
  { budget = REKEY_RUMOR_BUDGET, missing = [], startAfter = 0, severed = false }: RekeyRumorOptions = {},
): Generator<StreamRumor, void> {
  const rumorOf = (chunk: readonly RekeyBlob[] | undefined, index: number, count: number) =>
    buildStreamRumor({
      kind: REKEY_KIND,
      content: chunk ? rekeyContent(chunk) : '',
      tags: [
        ['scope', step.scopeHex],
        ['newepoch', String(step.newEpoch)],
        ['prevepoch', String(step.prevEpoch)],
        ['prevcommit', step.prevCommit],
        ['chunk', String(index), String(count)],
        ...(authority ? [authorityTag(authority)] : []),
        ...(severed ? [['sever', '1']] : []),
      ],
      pubkey: rotator,
      ms,
    });

  const highest = startAfter + Math.max(1, blobs.length);
  const empty = new TextEncoder().encode(JSON.stringify(rumorOf(undefined, highest, highest))).length;
  const maxBlobs = step.scopeHex === ROOT_SCOPE_HEX ? ROOT_CHUNK_BLOBS : CHANNEL_CHUNK_BLOBS;
  const chunks = packBlobs(blobs, maxBlobs, budget - empty);
  const newCount = Math.max(0, chunks.length - missing.length);
  for (let position = 0; position < newCount + missing.length; position++) {
    const index = missing[position - newCount] ?? startAfter + position + 1;
    // Chunks that are added later can't change the count in earlier ones, so readers use the largest count.
    yield rumorOf(chunks[position] ?? [], index, startAfter === 0 ? chunks.length : index);
  }
}

/** The rumor size for a relay that accepts messages of at most this many characters. */
export function rekeyBudgetFor(messageChars: number): number {
  const fits = (bytes: number) => payloadLength(payloadLength(bytes) + SEAL_FRAME) + WRAP_FRAME <= messageChars;
  let budget = REKEY_RUMOR_BUDGET;
  while (budget > BUDGET_STEP && !fits(budget)) budget -= BUDGET_STEP;
  return budget;
}

/** Returns at least one list, which may be empty. A blob larger than the budget gets its own list. */
function packBlobs(blobs: readonly RekeyBlob[], maxBlobs: number, budget: number): RekeyBlob[][] {
  let chunk: RekeyBlob[] = [];
  let size = 2; // brackets of the JSON array
  const chunks = [chunk];
  for (const blob of blobs) {
    const blobSize = rekeyBlobJsonSize(blob);
    if (chunk.length > 0 && (chunk.length === maxBlobs || size + 1 + blobSize > budget)) {
      chunks.push((chunk = []));
      size = 2;
    }
    size += blobSize + (chunk.length > 0 ? 1 : 0);
    chunk.push(blob);
  }
  return chunks;
}

/** Throws if the rumor is invalid; callers skip it. */
export function parseRekeyRumor(opened: PlainRumor): RekeyChunk {
  const { tags } = opened;
  if (opened.kind !== REKEY_KIND) throw new Error('not a rekey rumor');
  if (opened.sealKind !== undefined && opened.sealKind !== ENCRYPTED_SEAL_KIND) {
    throw new Error('rekey seals must be encrypted (TAVR-02 §5)');
  }
  const scopeHex = orThrow('bad scope tag', hexTag(tags, 'scope'));
  const newEpoch = orThrow('bad newepoch tag', parseEpoch(singleTagValue(tags, 'newepoch')));
  const prevEpoch = orThrow('bad prevepoch tag', parseEpoch(singleTagValue(tags, 'prevepoch')));
  if (newEpoch <= prevEpoch) throw new Error('newepoch must exceed prevepoch');
  const prevCommit = orThrow('bad prevcommit tag', hexTag(tags, 'prevcommit'));
  const { chunkIndex, chunkCount } = orThrow('bad chunk tag', chunkTag(tags));
  const sever = singleTagValue(tags, 'sever');
  if (sever !== undefined && sever !== '1') throw new Error('bad sever tag');
  const blobs = orThrow('bad rekey content', parseRekeyContent(opened.content));
  const authority = parseAuthorityTag(tags);
  return {
    rotator: opened.author,
    scopeHex,
    newEpoch,
    prevEpoch,
    prevCommit,
    chunkIndex,
    chunkCount,
    blobs,
    ms: opened.ms,
    severed: sever === '1',
    ...(authority && { authority }),
  };
}

function orThrow<T>(message: string, value: T | undefined): T {
  if (value === undefined) throw new Error(message);
  return value;
}

function hexTag(tags: PlainRumor['tags'], name: string): Hex64 | undefined {
  const value = singleTagValue(tags, name);
  const hex = typeof value === 'string' ? value.toLowerCase() : undefined;
  return isHex64(hex) ? hex : undefined;
}

function chunkTag(tags: PlainRumor['tags']): Pick<RekeyChunk, 'chunkIndex' | 'chunkCount'> | undefined {
  const [tag, second] = tags.filter(([name, ...values]) => name === 'chunk' && values.length >= 2);
  if (second || !tag?.slice(1, 3).every((value) => /^[1-9]\d{0,9}$/.test(value))) return undefined;
  const [chunkIndex, chunkCount] = [Number(tag[1]), Number(tag[2])];
  return chunkIndex <= chunkCount && chunkCount <= MAX_CHUNKS ? { chunkIndex, chunkCount } : undefined;
}
