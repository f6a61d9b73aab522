// Finds new keys of private channels that other members have announced.
import { bytesToHex } from '@noble/hashes/utils.js';
import { base64ToBytes } from '#src/core/base64.ts';
import type { ChannelId, Pubkey } from '#src/core/contracts/ids.ts';
import { recipientLocator, unwrapEpochKey } from '#src/community/protocol/blobs/key-blobs.ts';
import {
  checkRotation,
  findRekeyBlob,
  isPublishedSince,
  preferRootKey,
  type RekeyRotation,
  rotationPublishedMs,
} from '#src/community/protocol/blobs/rekey-rotation.ts';
import type { EpochKey } from '#src/community/protocol/blobs/trusted-rotations.ts';
import { outranks } from '#src/community/protocol/roster/outranks.ts';
import { parseHex32 } from '#src/community/protocol/keys/key-info.ts';
import type { ChannelKey, ControlState, Epoch } from '#src/community/protocol/types.ts';
import { LOST_ROOT_SECS } from '../list/join-material.ts';
import { isServed, lockedOutBy } from './adopt-root.ts';
import type { KeyReader } from './key-reader.ts';
import { withNewChannelKey } from './with-new-root.ts';

/** A member who was offline may have missed several. */
const EPOCHS_AHEAD = 8;

/**
 * The epochs for which to look for keys. Includes the current one, because another member may have replaced the
 * previous key concurrently.
 */
export const epochsFrom = ({ epoch }: Pick<ChannelKey, 'epoch'>): Epoch[] =>
  Array.from({ length: EPOCHS_AHEAD + 1 }, (_, ahead) => epoch + BigInt(ahead));

export type ChannelKeyFinding =
  | { readonly kind: 'found'; readonly channel: ChannelKey }
  /** An authorised member left this account out of that epoch. */
  | { readonly kind: 'cut'; readonly epoch: Epoch }
  | { readonly kind: 'nothing' };

/**
 * Follows a channel from the current key to the newest one received by this account, epoch by epoch. `trusted`: those
 * of all `announced` rotations that count. `addedAtMs`: when this account joined the community.
 */
export async function findChannelKeys(
  trusted: readonly RekeyRotation[],
  announced: readonly RekeyRotation[],
  held: ChannelKey,
  state: ControlState,
  reader: KeyReader,
  addedAtMs: number,
): Promise<ChannelKeyFinding> {
  const idHex = bytesToHex(held.id) as ChannelId;
  const isOwn = ({ complete, scopeHex }: RekeyRotation) => complete && scopeHex === idHex;
  const own = trusted.filter(isOwn);
  let channel = await withPreferredKey(own, announced.filter(isOwn), held, state.ownerHex, reader);
  let cutEpoch: Epoch | undefined;
  const epochs = [...new Set(own.map(({ newEpoch }) => newEpoch))].filter((epoch) => epoch > held.epoch);
  for (const epoch of epochs.toSorted((a, b) => (a < b ? -1 : 1))) {
    const all = own.filter(({ newEpoch }) => newEpoch === epoch);
    const isLockedOut = lockedOutBy(state.ownerHex, all, reader.pubkey);
    const rivals = all.filter(({ rotator }) => !isLockedOut(rotator));
    const offer = await bestOffer(rivals, channel, reader);
    if (offer) {
      channel = withNewChannelKey(channel, { epoch, key: offer.key }, Math.floor(offer.publishedMs / 1000));
      continue;
    }
    const isCut = rivals.some(
      (rotation) =>
        isPublishedSince(rotationPublishedMs(rotation), addedAtMs) &&
        outranks(state.roster, rotation.rotator, state.ownerHex, reader.pubkey),
    );
    if (isCut && !rivals.some((rotation) => isServed(rotation, reader.pubkey))) cutEpoch = epoch;
  }
  if (cutEpoch !== undefined && cutEpoch > channel.epoch) return { kind: 'cut', epoch: cutEpoch };
  return channel === held ? { kind: 'nothing' } : { kind: 'found', channel };
}

/**
 * If two members replace a key concurrently, all devices choose the same one of the new keys. If one of the two was
 * locked out by the owner, only the owner's counts.
 */
async function withPreferredKey(
  trusted: readonly RekeyRotation[],
  announced: readonly RekeyRotation[],
  held: ChannelKey,
  owner: Pubkey,
  reader: KeyReader,
): Promise<ChannelKey> {
  const { epoch, key } = held;
  const before = held.priors.find((prior) => prior.epoch < epoch);
  const isRival = ({ newEpoch }: RekeyRotation) => newEpoch === epoch;
  if (!before || announced.filter(isRival).length < 2) return held;
  const rivals = trusted.filter(isRival);
  const isLockedOut = lockedOutBy(owner, rivals, reader.pubkey);
  const foreign = await bestOffer(
    announced.filter((rotation) => isRival(rotation) && isLockedOut(rotation.rotator)),
    before,
    reader,
  );
  const isForeign = foreign !== undefined && bytesToHex(foreign.key) === bytesToHex(key);
  const counting = rivals.filter(({ rotator }) => (isForeign ? rotator === owner : !isLockedOut(rotator)));
  const offer = await bestOffer(counting, before, reader);
  if (!offer || (!isForeign && (rivals.length < 2 || preferRootKey(key, offer.key) === key))) return held;
  // Messages under the losing key aren't read, because not everyone received it.
  const retiredAt = isForeign ? LOST_ROOT_SECS : Math.floor(offer.publishedMs / 1000);
  return withNewChannelKey(held, { epoch, key: offer.key }, retiredAt);
}

async function bestOffer(
  rivals: readonly RekeyRotation[],
  from: EpochKey,
  reader: KeyReader,
): Promise<{ readonly key: Uint8Array; readonly publishedMs: number } | undefined> {
  let best: Uint8Array | undefined;
  let publishedMs = Number.POSITIVE_INFINITY;
  for (const rotation of rivals) {
    const key = checkRotation(rotation, from.epoch, from.key).ok && (await openChannelKey(rotation, reader));
    if (!key) continue;
    best = best ? preferRootKey(best, key) : key;
    publishedMs = Math.min(publishedMs, rotationPublishedMs(rotation));
  }
  return best && { key: best, publishedMs };
}

/** Decrypts the account's copy of a channel's new key. `undefined` if there is none or it can't be decrypted now. */
export async function openChannelKey(
  rotation: RekeyRotation,
  { decrypt, pubkey }: KeyReader,
): Promise<Uint8Array | undefined> {
  const { newEpoch, rotator, scopeHex } = rotation;
  const blob = findRekeyBlob(rotation, recipientLocator(rotator, pubkey, scopeHex, newEpoch));
  if (!blob) return undefined;
  try {
    return unwrapEpochKey(base64ToBytes(await decrypt(rotator, blob.wrapped)), parseHex32(scopeHex), newEpoch);
  } catch {
    return undefined; // Damaged, or refused by the signer. The next check tries again.
  }
}
