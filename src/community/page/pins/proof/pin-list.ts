// The format of a channel's pins: plain for a public channel, encrypted with its key for a private one.
import { parseJsonObject } from '#src/core/shapes.ts';
import { utf8ToBytes } from '@noble/hashes/utils.js';
import { decryptNip44, payloadLength } from '#src/core/nostr/nip44.ts';
import { encryptForStream } from '#src/community/protocol/codec/stream-cipher.ts';
import { isAtMostBytes } from '#src/community/protocol/roster/content-values.ts';
import type { ChannelStream, CommunityChannel, Epoch } from '#src/community/protocol/types.ts';
import type { PinEntry } from './types.ts';

export const MAX_PINS = 25;
const MAX_LIST_BYTES = 32_768;
const DECIMAL = /^(?:0|[1-9]\d*)$/;
const MAX_EPOCH = (1n << 64n) - 1n;

export interface ReadPinList {
  /** Not verified yet. */
  readonly entries: readonly unknown[];
  /** Whether the list is encrypted with a key that this member doesn't have. */
  readonly isDark: boolean;
  /** The epoch of the key that encrypts the list. */
  readonly epoch?: Epoch;
}

const EMPTY: ReadPinList = { entries: [], isDark: false };

/** An invalid list counts as empty, because anyone who may pin can write arbitrary data. */
export function readPinList(
  content: string,
  { publicUntil, streams }: Pick<CommunityChannel, 'publicUntil' | 'streams'>,
): ReadPinList {
  const list = isAtMostBytes(content, MAX_LIST_BYTES) ? parseJsonObject(content) : undefined;
  if (!list) return EMPTY;
  if ('entries' in list) return { ...EMPTY, entries: entriesOf(list) };
  const { epoch: number, sealed } = list;
  if (typeof number !== 'string' || !DECIMAL.test(number) || typeof sealed !== 'string') return EMPTY;
  const epoch = BigInt(number);
  if (epoch > MAX_EPOCH) return EMPTY;
  const stream = streams.find((each) => each.epoch === epoch);
  if (!stream) return { entries: [], isDark: true, epoch };
  try {
    const opened = parseJsonObject(decryptNip44(stream.group.convKey, sealed));
    return { entries: entriesOf(opened), isDark: false, epoch };
  } catch {
    // If the channel was public before, its epochs from then can have the same numbers, so this member may lack the
    // private key.
    return { entries: [], isDark: publicUntil !== undefined, epoch };
  }
}

function entriesOf(list: Readonly<Record<string, unknown>> | undefined): readonly unknown[] {
  const entries = list?.['entries'];
  return Array.isArray(entries) && entries.length <= MAX_PINS ? entries : [];
}

/** Whether `writePinList` accepts the list. */
export function fitsPinList(entries: readonly PinEntry[], seal?: ChannelStream): boolean {
  const openBytes = utf8ToBytes(JSON.stringify({ entries })).length;
  const bytes = seal
    ? JSON.stringify({ epoch: String(seal.epoch), sealed: '' }).length + payloadLength(openBytes)
    : openBytes;
  return entries.length <= MAX_PINS && bytes <= MAX_LIST_BYTES;
}

/** Throws if the list exceeds the limits that readers enforce. `seal`: the stream of a private channel. */
export function writePinList(entries: readonly PinEntry[], seal?: ChannelStream): string {
  if (entries.length > MAX_PINS) throw new Error(`pin list exceeds ${MAX_PINS} entries`);
  const open = JSON.stringify({ entries });
  const content = seal
    ? JSON.stringify({ epoch: String(seal.epoch), sealed: encryptForStream(seal.group.convKey, open) })
    : open;
  const bytes = utf8ToBytes(content).length;
  if (bytes > MAX_LIST_BYTES) throw new Error(`pin list content is ${bytes} bytes (cap ${MAX_LIST_BYTES})`);
  return content;
}
