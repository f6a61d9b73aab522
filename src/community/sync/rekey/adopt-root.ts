// Finds the next root that another member has founded.
import { nowSeconds } from '#src/core/clock.ts';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import { base64ToBytes } from '#src/core/base64.ts';
import {
  type BaseKey,
  recipientLocator,
  ROOT_SCOPE_HEX,
  unwrapBaseKey,
} from '#src/community/protocol/blobs/key-blobs.ts';
import {
  checkRotation,
  findRekeyBlob,
  groupRekeyChunks,
  isPublishedSince,
  preferRootKey,
  type RekeyRotation,
  rotatedTo,
  rotationPublishedMs,
} from '#src/community/protocol/blobs/rekey-rotation.ts';
import type { RekeyChunk } from '#src/community/protocol/blobs/rekey-rumor.ts';
import { trustedRootRotations } from '#src/community/protocol/blobs/trusted-rotations.ts';
import { outranks } from '#src/community/protocol/roster/outranks.ts';
import type { Community, ControlState, HeldRoot } from '#src/community/protocol/types.ts';
import type { KeyReader } from './key-reader.ts';
import { withNewRoot } from './with-new-root.ts';

/** How long after a change of the root a competing one may still arrive. */
const RIVAL_SECS = 86_400;

export type RootFinding =
  /** `severed`: whether the change locked anyone out. */
  | { readonly kind: 'found'; readonly community: Community; readonly severed: boolean }
  /** The community has a new root, and an authorised member left this account out. */
  | { readonly kind: 'cut' }
  /**
   * The community already had a new root when this account joined. `severed`: whether that was to lock anyone out, in
   * which case invite links from before aren't updated.
   */
  | { readonly kind: 'stranded'; readonly severed: boolean }
  | { readonly kind: 'nothing' };

/**
 * Returns the announcements of the roots that the owner founded after the one in question. Only called if another
 * member's root would be taken, because it sends requests.
 */
export type ReadLater = () => Promise<readonly RekeyRotation[]>;

/** Determines what follows the community's current root. `addedAtMs`: when this account joined the community. */
export async function findNextRoot(
  chunks: readonly RekeyChunk[],
  community: Community,
  state: ControlState,
  reader: KeyReader,
  addedAtMs: number,
  readLater: ReadLater,
): Promise<RootFinding> {
  const present = { epoch: community.rootEpoch, key: community.root };
  const announced = trustedRootRotations(chunks, state, community.id, present).filter(({ complete }) => complete);
  const { owner } = community;
  const countingAfter = (later: readonly RekeyRotation[]) => {
    const isLockedOut = lockedOutBy(owner, [...announced, ...later], reader.pubkey);
    return announced.filter(({ rotator }) => !isLockedOut(rotator));
  };
  let rotations = countingAfter([]);
  let offer = await bestOffer(rotations, community, reader);
  if (offer && offer.rotation.rotator !== owner) {
    rotations = countingAfter(await readLater());
    offer = await bestOffer(rotations, community, reader);
  }
  if (offer) {
    const next = withNewRoot(community, newRootOf(offer), retiredSecs(offer));
    return { kind: 'found', community: next, severed: offer.rotation.severed };
  }
  // A key that can't be decrypted now hasn't been withheld: the signer may be unavailable.
  const withheld = rotations.filter((rotation) => !isServed(rotation, reader.pubkey));
  if (withheld.length === 0 || withheld.length < rotations.length) return { kind: 'nothing' };
  const isNewer = (rotation: RekeyRotation) => isPublishedSince(rotationPublishedMs(rotation), addedAtMs);
  const isCut = withheld.some(
    (rotation) => isNewer(rotation) && outranks(state.roster, rotation.rotator, state.ownerHex, reader.pubkey),
  );
  if (isCut) return { kind: 'cut' };
  const earlier = withheld.filter((rotation) => !isNewer(rotation));
  if (earlier.length === 0) return { kind: 'nothing' };
  return { kind: 'stranded', severed: earlier.some(({ severed }) => severed) };
}

/**
 * If two members found a new root after `prior` concurrently, all devices choose the same one. `undefined` if the
 * current root is that one.
 */
export async function findRivalRoot(
  chunks: readonly RekeyChunk[],
  community: Community,
  prior: HeldRoot,
  state: ControlState,
  reader: KeyReader,
  readLater: ReadLater,
): Promise<Community | undefined> {
  const { owner, refounder = owner, root, rootEpoch } = community;
  const rotations = trustedRootRotations(chunks, state, community.id, prior).filter(
    ({ complete, newEpoch }) => complete && newEpoch === rootEpoch,
  );
  const preferredAfter = async (later: readonly RekeyRotation[]) => {
    const isLockedOut = lockedOutBy(owner, [...rotations, ...later], reader.pubkey);
    const isCaptured = isLockedOut(refounder);
    if (!isCaptured && !isRecent(prior)) return undefined;
    const rivals = rotations.filter(({ rotator }) => (isCaptured ? rotator === owner : !isLockedOut(rotator)));
    const best = await bestOffer(rivals, community, reader);
    return best && (isCaptured || preferRootKey(root, best.key.newRoot) !== root) ? best : undefined;
  };
  let offer = await preferredAfter([]);
  if ((offer?.rotation.rotator ?? refounder) !== owner) offer = await preferredAfter(await readLater());
  if (!offer) return undefined;
  // The losing announcement may have been backdated. With its date, this device would send messages again that others
  // have read.
  const retiredAt = retiredSecs(offer);
  const heldRoots = community.heldRoots.map((held) => (held.epoch === prior.epoch ? { ...held, retiredAt } : held));
  return withNewRoot({ ...community, heldRoots }, newRootOf(offer), retiredAt);
}

export const isRecent = ({ retiredAt }: HeldRoot): boolean =>
  retiredAt !== undefined && nowSeconds() < retiredAt + RIVAL_SECS;

export const isServed = (rotation: RekeyRotation, member: Pubkey): boolean =>
  findRekeyBlob(rotation, recipientLocator(rotation.rotator, member, rotation.scopeHex, rotation.newEpoch)) !==
  undefined;

/**
 * People who were locked out still have the old keys. They can have relays delete the announcement of the new ones, and
 * announce their own to members who were away. So rotations by members whom the owner has left out of the keys received
 * by `self` don't count. Ban lists can't be used for this, because founders carry over their own. Neither can ranks,
 * since former staff can announce keys at old addresses forever.
 */
export function lockedOutBy(
  owner: Pubkey,
  rotations: readonly RekeyRotation[],
  self: Pubkey,
): (member: Pubkey) => boolean {
  const ofOwner = rotations.filter(
    (rotation) => rotation.complete && rotation.rotator === owner && isServed(rotation, self),
  );
  return (member) => ofOwner.some((rotation) => !isServed(rotation, member));
}

/**
 * Whether the owner founded a root after the present one, and left out everyone else who did. Then neither rivals of
 * the present root matter, nor the permissions of others. Reading these can take a minute, because people who were
 * locked out can write thousands of entries.
 */
export function isOwnersWord(
  announced: readonly RekeyChunk[],
  { owner, root, rootEpoch }: Pick<Community, 'owner' | 'root' | 'rootEpoch'>,
  self: Pubkey,
): boolean {
  const rotations = groupRekeyChunks(announced).filter(
    (rotation) =>
      rotation.complete && rotation.scopeHex === ROOT_SCOPE_HEX && checkRotation(rotation, rootEpoch, root).ok,
  );
  const own = rotations.find(({ rotator }) => rotator === owner);
  if (!own) return false;
  const isKept = rotatedTo([own]);
  return isKept(self) && rotations.every(({ rotator }) => rotator === owner || !isKept(rotator));
}

interface RootOffer {
  readonly rotation: RekeyRotation;
  readonly key: BaseKey;
}

/** When the root before this one ended. */
const retiredSecs = ({ rotation }: RootOffer): number => Math.floor(rotationPublishedMs(rotation) / 1000);

const newRootOf = ({ key: { controlPk, controlRoot, newRoot }, rotation: { newEpoch, rotator } }: RootOffer) => ({
  epoch: newEpoch,
  key: newRoot,
  controlPk,
  controlRoot,
  refounder: rotator,
});

async function bestOffer(
  rotations: readonly RekeyRotation[],
  { id }: Community,
  reader: KeyReader,
): Promise<RootOffer | undefined> {
  let best: RootOffer | undefined;
  for (const rotation of rotations) {
    const key = await openRootKey(rotation, id, reader);
    if (key && (!best || preferRootKey(best.key.newRoot, key.newRoot) === key.newRoot)) best = { rotation, key };
  }
  return best;
}

/** Decrypts the account's copy of a new root. `undefined` if there is none or it can't be decrypted now. */
export async function openRootKey(
  rotation: RekeyRotation,
  communityId: Uint8Array,
  { decrypt, pubkey }: KeyReader,
): Promise<BaseKey | undefined> {
  const { newEpoch, rotator } = rotation;
  const blob = findRekeyBlob(rotation, recipientLocator(rotator, pubkey, ROOT_SCOPE_HEX, newEpoch));
  if (!blob) return undefined;
  try {
    return unwrapBaseKey(base64ToBytes(await decrypt(rotator, blob.wrapped)), communityId, newEpoch);
  } catch {
    return undefined; // Damaged, or refused by the signer. The next check tries again.
  }
}
