import { bytesToHex } from '@noble/hashes/utils.js';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import { groupBy } from '#src/core/group-by.ts';
import { epochKeyCommitment } from '../keys/entity-ids.ts';
import { deriveRekeyPseudonymKey } from '../keys/stream-keys.ts';
import type { EditionAuthority, Epoch, Hex64 } from '../types.ts';
import { ROOT_SCOPE_HEX } from './key-blobs.ts';
import type { RekeyBlob } from './rekey-content.ts';
import { recipientsOf } from './recipients.ts';
import type { RekeyChunk, RekeyStep } from './rekey-rumor.ts';

/** All chunks of one rotation. */
export interface RekeyRotation extends RekeyStep {
  readonly rotator: Pubkey;
  readonly chunkCount: number;
  /** By chunk number. Several chunks can have the same number. */
  readonly chunks: ReadonlyMap<number, readonly RekeyChunk[]>;
  readonly complete: boolean;
  readonly severed: boolean;
  readonly authority?: EditionAuthority;
}

export function groupRekeyChunks(chunks: readonly RekeyChunk[]): RekeyRotation[] {
  const groups = groupBy(
    chunks,
    ({ rotator, scopeHex, newEpoch, prevCommit }) => `${rotator}:${scopeHex}:${newEpoch}:${prevCommit}`,
  );
  return [...groups.values()].flatMap((group) => {
    const [first] = group;
    if (!first) return [];
    const { rotator, scopeHex, newEpoch, prevEpoch, prevCommit, authority } = first;
    const chunkCount = group.reduce((count, chunk) => Math.max(count, chunk.chunkCount), 0);
    const byNumber = groupBy(group, (chunk) => chunk.chunkIndex);
    return {
      rotator,
      scopeHex,
      newEpoch,
      prevEpoch,
      prevCommit,
      chunkCount,
      chunks: byNumber,
      // Chunk numbers never exceed the count, so the rotation is complete when there are that many different ones.
      complete: byNumber.size === chunkCount,
      severed: scopeHex === ROOT_SCOPE_HEX && group.some((chunk) => chunk.severed),
      ...(authority && { authority }),
    };
  });
}

export type RotationVerdict = { readonly ok: true } | { readonly ok: false; readonly reason: 'fork' | 'gap' };

/** Whether a rotation continues from the current key. After a gap, it may do so later; a fork never does. */
export function checkRotation(rotation: RekeyRotation, currentEpoch: Epoch, currentKey: Uint8Array): RotationVerdict {
  if (rotation.prevEpoch > currentEpoch) return { ok: false, reason: 'gap' };
  const continues =
    rotation.prevEpoch === currentEpoch &&
    rotation.prevCommit === bytesToHex(epochKeyCommitment(currentEpoch, currentKey));
  return continues ? { ok: true } : { ok: false, reason: 'fork' };
}

/** Returns a test for whether any of these rotations contains a copy of the new key for a member. */
export const rotatedTo = (rotations: readonly RekeyRotation[]): ((member: Pubkey) => boolean) =>
  recipientsOf(
    rotations.map(({ chunks, newEpoch, rotator, scopeHex }) => ({
      sender: rotator,
      scopeHex,
      epoch: newEpoch,
      blobs: [...chunks.values()].flat().flatMap(({ blobs }) => blobs),
    })),
  );

export function findRekeyBlob(rotation: RekeyRotation, locator: Hex64): RekeyBlob | undefined {
  for (const chunk of [...rotation.chunks.values()].flat()) {
    const blob = chunk.blobs.find((candidate) => candidate.locator === locator);
    if (blob) return blob;
  }
  return undefined;
}

export function rotationPublishedMs(rotation: RekeyRotation): number {
  const times = [...rotation.chunks.values()].flat().map(({ ms }) => ms);
  return times.length === 0 ? 0 : times.reduce((earliest, ms) => Math.min(earliest, ms));
}

export const isPublishedSince = (publishedMs: number, sinceMs: number): boolean => publishedMs >= sinceMs;

/** Chooses between two competing keys for one epoch, so that every device keeps the same one. */
export const preferRootKey = (a: Uint8Array, b: Uint8Array): Uint8Array => (bytesToHex(a) <= bytesToHex(b) ? a : b);

/** The addresses at which rotations of a channel to the epochs 1 to `limit` are announced, with their epochs. */
export function rekeyAddressEpochs(
  roots: readonly Uint8Array[],
  channelId: Uint8Array,
  limit: number,
): Map<Pubkey, number> {
  const epochs = Array.from({ length: limit }, (_, index) => index + 1);
  return new Map(
    roots.flatMap((root) =>
      epochs.map((epoch) => [deriveRekeyPseudonymKey(root, channelId, epoch).pk, epoch] as const),
    ),
  );
}

/** The latest epoch announced by the authors of these wraps, or 0. */
const latestRekeyEpoch = (epochs: ReadonlyMap<Pubkey, number>, authors: Iterable<Pubkey>): number =>
  [...authors].reduce((latest, author) => Math.max(latest, epochs.get(author) ?? 0), 0);

/**
 * Throws when the latest epoch reaches `limit`, since there may be later ones that `rekeyAddressEpochs` didn't cover.
 */
export function latestRekeyEpochWithin(
  epochs: ReadonlyMap<Pubkey, number>,
  authors: Iterable<Pubkey>,
  limit: number,
): number {
  const latest = latestRekeyEpoch(epochs, authors);
  if (latest < limit) return latest;
  throw new Error(
    `This channel has rotated at least ${limit} times; this client can't establish its next epoch safely.`,
  );
}
