// The pins of one channel as they travel: in the open for a public channel, sealed with its key for a private one.
import { parseJsonObject } from '#src/core/shapes.ts';
import { utf8ToBytes } from '@noble/hashes/utils.js';
import { decryptNip44 } from '#src/core/nostr/nip44.ts';
import { encryptForStream } from '#src/community/protocol/codec/stream-cipher.ts';
import { isAtMostBytes } from '#src/community/protocol/roster/content-values.ts';
import type { ChannelStream, CommunityChannel, Epoch } from '#src/community/protocol/types.ts';
import type { PinEntry } from './types.ts';

export const MAX_PINS = 25;
const MAX_LIST_BYTES = 32_768;
const DECIMAL = /^(?:0|[1-9]\d*)$/;
const MAX_EPOCH = (1n << 64n) - 1n;

export interface ReadPinList {
  /** Nobody has checked them yet. */
  readonly entries: readonly unknown[];
  /** There is a list, sealed with a key that this member does not hold. */
  readonly isDark: boolean;
  /** Of the key that it is sealed with. */
  readonly epoch?: Epoch;
}

const EMPTY: ReadPinList = { entries: [], isDark: false };

/** Whoever may pin can write anything, so that a list which makes no sense is empty. */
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
    // The keys from when the channel was public have numbers too: this member may lack the private one of that number.
    return { entries: [], isDark: publicUntil !== undefined, epoch };
  }
}

function entriesOf(list: Readonly<Record<string, unknown>> | undefined): readonly unknown[] {
  const entries = list?.['entries'];
  return Array.isArray(entries) && entries.length <= MAX_PINS ? entries : [];
}

/** Throws when it is more than others would read. `seal` is the stream of a private channel. */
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
