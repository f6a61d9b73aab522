// Binary formats for keys that one member sends to another. A blob says which key it contains and travels as base64,
// encrypted from sender to recipient.
import { bytesToHex, concatBytes, hexToBytes } from '@noble/hashes/utils.js';
import { base64ToBytes, bytesToBase64 } from '#src/core/base64.ts';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import { historyScopeId } from '../keys/entity-ids.ts';
import { type EpochInput, epochBytes, parseHex32, ZERO_ID } from '../keys/key-info.ts';
import { deriveControlSignerKey, recipientPseudonym } from '../keys/stream-keys.ts';
import type { Epoch, Hex64 } from '../types.ts';

/** The scope of the community's root. All other scopes are channels. */
export const ROOT_SCOPE_HEX: Hex64 = bytesToHex(ZERO_ID);

// Every blob except the control wrap starts with a scope and an epoch, so that no key can be passed off as another one.
const SCOPE_END = 32;
const EPOCH_END = 40;
const KEY_END = 72;
const SECOND_KEY_END = 104;
const THIRD_KEY_END = 136;

const isSame = (a: Uint8Array, b: Uint8Array): boolean => bytesToHex(a) === bytesToHex(b);

export const wrapEpochKey = (scopeId: Uint8Array, epoch: EpochInput, key: Uint8Array): Uint8Array =>
  concatBytes(scopeId, epochBytes(epoch), key);

export function unwrapEpochKey(blob: Uint8Array, scopeId: Uint8Array, epoch: EpochInput): Uint8Array {
  if (blob.length !== KEY_END) throw new Error(`wrapped key must be 72 bytes, got ${blob.length}`);
  requireHead(blob, scopeId, epoch);
  return blob.slice(EPOCH_END);
}

function requireHead(blob: Uint8Array, scopeId: Uint8Array, epoch: EpochInput): void {
  if (!isSame(blob.subarray(0, SCOPE_END), scopeId)) throw new Error('wrapped key scope mismatch');
  if (!isSame(blob.subarray(SCOPE_END, EPOCH_END), epochBytes(epoch))) throw new Error('wrapped key epoch mismatch');
}

/** The control root is only for members who manage the community. All others get just its public key. */
export const wrapBaseKey = (
  epoch: EpochInput,
  newRoot: Uint8Array,
  controlPk: Pubkey,
  controlRoot: Uint8Array = new Uint8Array(),
): Uint8Array => concatBytes(wrapEpochKey(ZERO_ID, epoch, newRoot), parseHex32(controlPk), controlRoot);

export interface BaseKey {
  readonly newRoot: Uint8Array;
  readonly controlPk?: Pubkey;
  readonly controlRoot?: Uint8Array;
}

export function unwrapBaseKey(blob: Uint8Array, communityId: Uint8Array, epoch: EpochInput): BaseKey {
  if (![KEY_END, SECOND_KEY_END, THIRD_KEY_END].includes(blob.length)) {
    throw new Error(`wrapped base key must be 72, 104 or 136 bytes, got ${blob.length}`);
  }
  requireHead(blob, ZERO_ID, epoch);
  const newRoot = blob.slice(EPOCH_END, KEY_END);
  if (blob.length === KEY_END) return { newRoot };
  const controlPk = bytesToHex(blob.subarray(KEY_END, SECOND_KEY_END)) as Pubkey;
  if (blob.length === SECOND_KEY_END) return { newRoot, controlPk };
  const controlRoot = blob.slice(SECOND_KEY_END);
  if (deriveControlSignerKey(controlRoot, communityId, epoch).pk !== controlPk) {
    throw new Error('wrapped control_root does not derive to its control_pk');
  }
  return { newRoot, controlPk, controlRoot };
}

const CONTROL_WRAP_BYTES = 40;

/** The control root as part of a grant that makes a member a manager. */
export const encodeControlWrap = (epoch: EpochInput, controlRoot: Uint8Array): Uint8Array =>
  concatBytes(epochBytes(epoch), controlRoot);

export function decodeControlWrap(bytes: Uint8Array): { readonly epoch: Epoch; readonly controlRoot: Uint8Array } {
  if (bytes.length !== CONTROL_WRAP_BYTES) throw new Error(`control_wrap must be 40 bytes, got ${bytes.length}`);
  const { buffer, byteOffset } = bytes;
  return { epoch: new DataView(buffer, byteOffset).getBigUint64(0), controlRoot: bytes.slice(8) };
}

/** Read access to one past epoch of a channel: the stream's address and conversation key, without the key that signs. */
export interface HistoryView {
  readonly address: Hex64;
  readonly convKey: Hex64;
}

export const wrapHistoryBlob = (channelId: Uint8Array, epoch: EpochInput, view: HistoryView): string =>
  bytesToBase64(
    concatBytes(historyScopeId(channelId), epochBytes(epoch), parseHex32(view.address), parseHex32(view.convKey)),
  );

export function unwrapHistoryBlob(base64: string, channelId: Uint8Array, epoch: EpochInput): HistoryView {
  const blob = base64ToBytes(base64);
  if (blob.length !== SECOND_KEY_END) throw new Error(`history blob is ${blob.length} bytes`);
  if (!isSame(blob.subarray(0, SCOPE_END), historyScopeId(channelId))) {
    throw new Error('history blob from another scope');
  }
  if (!isSame(blob.subarray(SCOPE_END, EPOCH_END), epochBytes(epoch))) {
    throw new Error('history blob from another epoch');
  }
  return { address: bytesToHex(blob.subarray(EPOCH_END, KEY_END)), convKey: bytesToHex(blob.subarray(KEY_END)) };
}

/** The label under which a recipient finds their own copy of a key. */
export const recipientLocator = (senderHex: Pubkey, recipientHex: Pubkey, scopeHex: Hex64, epoch: EpochInput): Hex64 =>
  bytesToHex(recipientPseudonym(parseHex32(senderHex), parseHex32(recipientHex), hexToBytes(scopeHex), epoch));
