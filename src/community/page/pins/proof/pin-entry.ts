// A pin contains its own proof: the author's signed seal, and keys that can only decrypt that seal. So members who
// joined later or lack the channel's old key can still verify the text.
import { bytesToHex, hexToBytes } from '@noble/hashes/utils.js';
import type { NostrEvent } from '#src/core/contracts/events.ts';
import type { ChannelId } from '#src/core/contracts/ids.ts';
import { CHAT_MESSAGE_KIND, COMMENT_KIND } from '#src/core/nostr/kinds.ts';
import { eventIdMatches } from '#src/core/relay/signature-engine.ts';
import { verifyEvent } from '#src/core/relay/verify-events.ts';
import { isRecord } from '#src/core/shapes.ts';
import { withoutRemovedFiles } from '#src/chat/timeline/fold/kept-attachments.ts';
import { tagValue } from '#src/core/nostr/tags.ts';
import { parseEventJson, readEvent } from '#src/community/protocol/codec/event-json.ts';
import { decryptWithPayloadKeys, payloadKeys } from '#src/core/nostr/nip44.ts';
import { CHANNEL_EDIT_KIND, ENCRYPTED_SEAL_KIND } from '#src/community/protocol/kinds.ts';
import { isAbsent } from '#src/community/protocol/roster/content-values.ts';
import type { OpenedRumorRow, PlainRumor } from '#src/community/protocol/types.ts';
import { toPlainRumor } from '#src/community/sync/store/community-store.ts';
import type { PinEdit, PinEntry, ProvenSeal, VerifiedPin } from './types.ts';

const PINNABLE_KINDS = [CHAT_MESSAGE_KIND, COMMENT_KIND];
const KEYS = /^[0-9a-f]{152}$/;

export type PinFailure =
  /** The author's signature isn't available any more. */
  | 'no-seal'
  /** The message is still being signed. */
  | 'pending'
  | 'not-encrypted'
  /** The available key doesn't match. */
  | 'bad-payload'
  | 'unverifiable';

/** A message with its seal, if known. */
export type SealedRow = PlainRumor & Partial<Pick<OpenedRumorRow, 'seal' | 'wrapId'>>;

/** Builds the proof of a message, or returns why that isn't possible. Only returns proofs that others can verify. */
export function buildPinEntry(row: SealedRow, convKey: Uint8Array): PinEntry | PinFailure {
  const { seal, tags, wrapId } = row;
  if (!seal) return 'no-seal';
  if (isUnsigned(seal)) return 'pending';
  if (seal.kind !== ENCRYPTED_SEAL_KIND) return 'not-encrypted';
  const proof = proveSeal(seal, convKey);
  if (!proof) return 'bad-payload';
  const entry: PinEntry = { ...proof, ...(wrapId && { wrap: wrapId }) };
  return verifyPinEntry(entry, tagValue(tags, 'channel') as ChannelId) ? entry : 'unverifiable';
}

/** Messages that this device hasn't sent yet have a placeholder. */
export const isUnsigned = ({ content, sig }: NostrEvent): boolean => !sig || !content;

/** Adds the author's latest edit. Returns the same entry if the edit can't be proven. */
export function attachPinEdit(entry: PinEntry, { seal, tags }: SealedRow, convKey: Uint8Array): PinEntry {
  const edit = seal?.kind === ENCRYPTED_SEAL_KIND ? proveSeal(seal, convKey) : undefined;
  if (!edit) return entry;
  const edited: PinEntry = { ...entry, edit };
  return verifyPinEntry(edited, tagValue(tags, 'channel') as ChannelId)?.edited ? edited : entry;
}

/** `undefined` unless the entry proves that its author wrote the message in this channel. */
export function verifyPinEntry(entry: unknown, channelId: ChannelId): VerifiedPin | undefined {
  if (!isRecord(entry)) return undefined;
  const { edit, keys, seal, wrap } = entry;
  if (!isAbsent(wrap) && typeof wrap !== 'string') return undefined;
  if (!isAbsent(edit) && !(isRecord(edit) && isRecord(edit['seal']) && typeof edit['keys'] === 'string')) {
    return undefined;
  }
  const proven = openProof({ keys, seal }, channelId);
  if (!proven || !PINNABLE_KINDS.includes(proven.kind)) return undefined;
  const edited = edit ? verifyPinEdit(edit, proven, channelId) : undefined;
  return {
    ...proven,
    ...(edited && {
      content: edited.content,
      tags: withoutRemovedFiles(proven.tags, proven.content, edited.content),
      edited,
    }),
    entry: entry as unknown as PinEntry,
  };
}

function verifyPinEdit(
  { keys, seal }: Readonly<Record<string, unknown>>,
  { author, rumorId }: Pick<VerifiedPin, 'author' | 'rumorId'>,
  channelId: ChannelId,
): PinEdit | undefined {
  const proven = openProof({ keys, seal }, channelId);
  if (proven?.kind !== CHANNEL_EDIT_KIND || proven.author !== author) return undefined;
  return tagValue(proven.tags, 'e') === rumorId ? { content: proven.content, ms: proven.ms } : undefined;
}

function proveSeal(seal: NostrEvent, convKey: Uint8Array): ProvenSeal | undefined {
  try {
    const keys = payloadKeys(convKey, seal.content);
    decryptWithPayloadKeys(keys, seal.content);
    return { seal, keys: bytesToHex(keys) };
  } catch {
    return undefined; // written under another key
  }
}

/** Opens a seal after verifying its signature. */
function openProof(
  { keys, seal: value }: { readonly keys: unknown; readonly seal: unknown },
  channelId: ChannelId,
): Omit<VerifiedPin, 'edited' | 'entry'> | undefined {
  if (typeof keys !== 'string' || !KEYS.test(keys)) return undefined;
  try {
    const seal = readEvent(value);
    const isSigned = seal.kind === ENCRYPTED_SEAL_KIND && seal.sig !== undefined && verifyEvent(seal as NostrEvent);
    if (!isSigned) return undefined;
    const rumor = parseEventJson(decryptWithPayloadKeys(hexToBytes(keys), seal.content));
    const isOfChannel = tagValue(rumor.tags, 'channel') === channelId;
    return isOfChannel && rumor.pubkey === seal.pubkey && eventIdMatches(rumor) ? toPlainRumor(rumor) : undefined;
  } catch {
    return undefined; // anyone who may pin can write garbage
  }
}
