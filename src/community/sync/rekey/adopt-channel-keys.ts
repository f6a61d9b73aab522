// The keys of private channels, as others have replaced them.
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

/** A member who was away may have missed some. */
const EPOCHS_AHEAD = 8;

/**
 * Where the next keys are looked for. The present epoch is among them: somebody else may have replaced the key before it at
 * the same time.
 */
export const epochsFrom = ({ epoch }: Pick<ChannelKey, 'epoch'>): Epoch[] =>
  Array.from({ length: EPOCHS_AHEAD + 1 }, (_, ahead) => epoch + BigInt(ahead));

export type ChannelKeyFinding =
  | { readonly kind: 'found'; readonly channel: ChannelKey }
  /** This account was left out of that epoch by somebody who may do that. */
  | { readonly kind: 'cut'; readonly epoch: Epoch }
  | { readonly kind: 'nothing' };

/**
 * Follows a channel from the key at hand to the newest that this account was given, epoch by epoch. `trusted` are those of all
 * `announced` rotations that count; `addedAtMs` says since when this account belongs to the community.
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
 * When two have replaced a key at once, everybody ends at the same of the two new ones. Only the owner's counts beside one from
 * somebody whom the owner has locked out.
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
  // Nobody reads on under the key that lost: not all have had it.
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

/** The account's own copy of a channel's new key; nothing without one, and when it can't be opened now. */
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
    return undefined; // Broken, or the signer refused: it is tried again with the next look.
  }
}
