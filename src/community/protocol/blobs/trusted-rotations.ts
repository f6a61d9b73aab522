// Selects the rotations whose authors may rotate keys. Every key holder can write to the address at which the next
// rotation is announced.
import type { Pubkey } from '#src/core/contracts/ids.ts';
import { citesCurrentGrant } from '../authority.ts';
import { hasCommunityPermission } from '../roster/member-permissions.ts';
import { PERMISSIONS } from '../roster/permissions.ts';
import type { ControlState, Epoch } from '../types.ts';
import { ROOT_SCOPE_HEX } from './key-blobs.ts';
import { checkRotation, groupRekeyChunks, type RekeyRotation } from './rekey-rotation.ts';
import type { RekeyChunk } from './rekey-rumor.ts';

/** The current key, from which a rotation has to continue. */
export interface EpochKey {
  readonly epoch: Epoch;
  readonly key: Uint8Array;
}

const holdsOneOf = ({ banned, ownerHex, roster }: ControlState, member: Pubkey, rights: readonly bigint[]): boolean =>
  !banned.has(member) && rights.some((bits) => hasCommunityPermission(roster, member, ownerHex, bits));

/** Members who may ban can also move the community to a new root. */
export const trustedRootRotations = (
  chunks: readonly RekeyChunk[],
  state: ControlState,
  communityId: Uint8Array,
  { epoch, key }: EpochKey,
): RekeyRotation[] =>
  groupRekeyChunks(chunks).filter(
    (rotation) =>
      rotation.scopeHex === ROOT_SCOPE_HEX &&
      holdsOneOf(state, rotation.rotator, [PERMISSIONS.BAN]) &&
      citesCurrentGrant(state, communityId, rotation.rotator, rotation.authority) &&
      checkRotation(rotation, epoch, key).ok,
  );

/** Whether the member may give a private channel a new key. */
export const mayRotateChannels = (state: ControlState, member: Pubkey): boolean =>
  holdsOneOf(state, member, [PERMISSIONS.BAN, PERMISSIONS.MANAGE_CHANNELS]);

/** The rotations of all private channels, no matter which key they continue from. */
export const trustedChannelRotations = (
  chunks: readonly RekeyChunk[],
  state: ControlState,
  communityId: Uint8Array,
): RekeyRotation[] =>
  groupRekeyChunks(chunks).filter(
    (rotation) =>
      rotation.scopeHex !== ROOT_SCOPE_HEX &&
      mayRotateChannels(state, rotation.rotator) &&
      citesCurrentGrant(state, communityId, rotation.rotator, rotation.authority),
  );
