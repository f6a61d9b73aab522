// Deriving a stream's key takes a multiplication on the curve, and a member reads hundreds of streams. So keys are
// cached in memory, and those of the last visit are restored from the device.
import { bytesToHex, hexToBytes } from '@noble/hashes/utils.js';
import { ownConversationKey } from '#src/core/nostr/conversation-key.ts';
import { BoundedMap } from '#src/core/bounded-map.ts';
import { publicKeyOf, signatureEngine } from '#src/core/relay/signature-engine.ts';
import { isHex64, type Pubkey } from '#src/core/contracts/ids.ts';
import type { StreamKey } from '../types.ts';
import { deriveScalar, type EpochInput, keyInfo, type StreamKeyLabel, toEpoch } from './key-info.ts';

export interface DerivedStreamKey extends StreamKey {
  readonly sk: Uint8Array;
}

/** A derived key as stored, in hex. `h` is a hash of the inputs. */
export interface StoredStreamKey {
  readonly h: string;
  readonly sk: string;
  readonly pk: string;
  /** The conversation key, if it has been needed so far. */
  ck?: string;
}

const memo = new BoundedMap<string, { readonly stored: StoredStreamKey; readonly key: DerivedStreamKey }>(8_192);
const restored = new Map<string, StoredStreamKey>();
let onChange: () => void = () => undefined;

/** What a stream's key is derived from. */
export type StreamKeyInput = readonly [label: StreamKeyLabel, secret: Uint8Array, id: Uint8Array, epoch?: EpochInput];

const nameOf = ([label, secret, id, epoch]: StreamKeyInput): string =>
  `${label}|${bytesToHex(secret)}|${bytesToHex(id)}|${epoch === undefined ? '' : toEpoch(epoch)}`;

export function isStreamKeyKnown(input: StreamKeyInput): boolean {
  const name = nameOf(input);
  return memo.has(name) || (restored.size > 0 && restored.has(signatureEngine().hashOf(name)));
}

export const deriveStreamSecret = ([label, secret, id, epoch]: StreamKeyInput): Uint8Array =>
  deriveScalar(secret, keyInfo(label, id, epoch));

/** Returns the same object for the same inputs, as long as it is among the 8192 most recently used. */
export const deriveStreamKey = (...input: StreamKeyInput): DerivedStreamKey =>
  recallStreamKey(input, () => {
    const sk = deriveStreamSecret(input);
    return { sk: bytesToHex(sk), pk: publicKeyOf(sk) };
  });

/** The same for callers that compute many keys in other ways. */
export function recallStreamKey(
  input: StreamKeyInput,
  computePair: () => Pick<StoredStreamKey, 'sk' | 'pk'>,
): DerivedStreamKey {
  const name = nameOf(input);
  const known = memo.get(name);
  if (known) {
    memo.renew(name, known);
    return known.key;
  }

  const h = signatureEngine().hashOf(name);
  const fromLastVisit = restored.get(h);
  restored.delete(h);
  const stored = fromLastVisit ?? { h, ...computePair() };
  const key = derivedKeyOf(stored);
  memo.set(name, { stored, key });
  if (!fromLastVisit) onChange();
  return key;
}

function derivedKeyOf(stored: StoredStreamKey): DerivedStreamKey {
  const sk = hexToBytes(stored.sk);
  let convKey: Uint8Array | undefined;
  return {
    sk,
    pk: stored.pk as Pubkey,
    get convKey() {
      if (!convKey && stored.ck) convKey = hexToBytes(stored.ck);
      if (!convKey) {
        convKey = ownConversationKey(sk);
        stored.ck = bytesToHex(convKey);
        onChange();
      }
      return convKey;
    },
  };
}

function isStoredStreamKey(entry: unknown): entry is StoredStreamKey {
  if (typeof entry !== 'object' || entry === null) return false;
  const { h, sk, pk, ck } = entry as Record<string, unknown>;
  return isHex64(h) && isHex64(sk) && isHex64(pk) && (ck === undefined || isHex64(ck));
}

/** Skips invalid entries. */
export function restoreStreamKeys(entries: readonly unknown[]): void {
  for (const entry of entries) if (isStoredStreamKey(entry)) restored.set(entry.h, { ...entry });
}

/** If there are more than `max`, returns the most recently used. */
export function exportStreamKeys(max: number): StoredStreamKey[] {
  const derived = Array.from(memo.values(), ({ stored }) => stored);
  const known = new Set(derived.map(({ h }) => h));
  const untouched = [...restored.values()].filter(({ h }) => !known.has(h));
  return [...untouched, ...derived].slice(-max);
}

/** Sets the only listener. It is called for every new key that is worth storing for the next visit. */
export function setStreamKeyPersistHook(listener: () => void): void {
  onChange = listener;
}

export function clearStreamKeys(): void {
  memo.clear();
  restored.clear();
}
