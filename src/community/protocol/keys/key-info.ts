// Derives keys and ids from shared secrets with one labelled HKDF, so that every member gets the same ones.
import { sha256 } from '@noble/hashes/sha2.js';
import { concatBytes, hexToBytes, randomBytes, utf8ToBytes } from '@noble/hashes/utils.js';
import { isHex64 } from '#src/core/contracts/ids.ts';
import { isSecretKey } from '#src/core/nostr/curve.ts';
import { signatureEngine } from '#src/core/relay/signature-engine.ts';
import type { Epoch } from '../types.ts';

/** An epoch as a counter, a JSON number or the text of a tag. */
export type EpochInput = Epoch | number | string;

export type StreamKeyLabel =
  | 'tavrine/channel'
  | 'tavrine/control'
  | 'tavrine/control-signer'
  | 'tavrine/guestbook'
  | 'tavrine/voice-signer'
  | 'tavrine/voice-media'
  | 'tavrine/voice-sender'
  | 'tavrine/dissolved'
  | 'tavrine/rekey-pseudonym'
  | 'tavrine/base-rekey-pseudonym'
  | 'tavrine/recipient-pseudonym'
  | 'tavrine/grant'
  | 'tavrine/banlist'
  | 'tavrine/everyone'
  | 'tavrine/edition-binding'
  | 'tavrine/pins'
  | 'tavrine/invite-links'
  | 'tavrine/signal'
  | 'tavrine/invite-key'
  | 'tavrine/tenure'
  | 'tavrine/acl'
  | 'tavrine/sync'
  | 'tavrine/writers'
  | 'tavrine/channel-writer'
  | 'tavrine/channel-access'
  | 'tavrine/wrap-owner';

const NO_SALT = new Uint8Array(32);
const FIRST_BLOCK = Uint8Array.of(1);

export const ZERO_ID: Uint8Array = new Uint8Array(32);

export const toEpoch = (epoch: EpochInput): Epoch => BigInt.asUintN(64, BigInt(epoch));

/** Parses an epoch from a tag: an unsigned 64-bit decimal number without leading zeros. */
export function parseEpoch(text: unknown): Epoch | undefined {
  if (typeof text !== 'string' || !/^(?:0|[1-9]\d{0,19})$/.test(text)) return undefined;
  const epoch = BigInt(text);
  return epoch === toEpoch(epoch) ? epoch : undefined;
}

/** The encoding of an epoch in hashes and derivations: 8 bytes, big-endian. */
export function epochBytes(epoch: EpochInput): Uint8Array {
  const bytes = new Uint8Array(8);
  new DataView(bytes.buffer).setBigUint64(0, toEpoch(epoch));
  return bytes;
}

/** For new roots, channel keys and salts. */
export const randomKey32 = (): Uint8Array => randomBytes(32);

export function parseHex32(text: string): Uint8Array {
  const lower = text.toLowerCase();
  if (!isHex64(lower)) throw new Error(`invalid 64-char hex (got ${text.length} chars)`);
  return hexToBytes(lower);
}

export function require32(inputs: Readonly<Record<string, Uint8Array>>): void {
  for (const [name, bytes] of Object.entries(inputs)) {
    if (bytes.length !== 32) throw new Error(`${name} must be 32 bytes, got ${bytes.length}`);
  }
}

/** With the zero that follows each label. */
const labelBytes = new Map<StreamKeyLabel, Uint8Array>();

/** Without an epoch, the last 8 bytes are omitted, so the result differs from that for epoch 0. */
export function keyInfo(label: StreamKeyLabel, id: Uint8Array, epoch?: EpochInput): Uint8Array {
  require32({ id });
  const tail = epoch === undefined ? new Uint8Array() : epochBytes(epoch);
  let start = labelBytes.get(label);
  if (!start) labelBytes.set(label, (start = utf8ToBytes(`${label}\0`)));
  return concatBytes(start, id, tail);
}

/** HKDF-SHA-256 without a salt. 32 bytes need only one block. */
export function hkdf32(ikm: Uint8Array, info: Uint8Array): Uint8Array {
  const engine = signatureEngine();
  const key = engine.hmac(NO_SALT, ikm);
  return engine.hmac(key, concatBytes(info, FIRST_BLOCK), true);
}

/** Derives a secp256k1 secret key. The rare invalid outputs are derived again, with a counter appended to the info. */
export function deriveScalar(ikm: Uint8Array, info: Uint8Array): Uint8Array {
  let scalar = hkdf32(ikm, info);
  for (let counter = 0; !isSecretKey(scalar); counter++) {
    if (counter > 255) throw new Error('scalar rejection 257 times running is impossible');
    scalar = hkdf32(ikm, concatBytes(info, Uint8Array.of(counter)));
  }
  return scalar;
}

/**
 * Hashes two ids into one. The length prefix keeps ('ab', 'c') and ('a', 'bc') apart. The result is part of ids that
 * all members share, so it must never change.
 */
export function combineIds(first: Uint8Array | string, second: Uint8Array): Uint8Array {
  const head = typeof first === 'string' ? utf8ToBytes(first) : first;
  const length = new Uint8Array(4);
  new DataView(length.buffer).setUint32(0, head.length);
  return sha256(concatBytes(length, head, second));
}
