// The checks before every change of ranked roles, permissions or categories. Other members' devices would silently
// ignore anything that is refused here.
import { bytesToHex, hexToBytes } from '@noble/hashes/utils.js';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import { buildControlEditionRumor } from '#src/community/protocol/editions/build-control-edition.ts';
import { MAX_NAME_BYTES } from '#src/community/protocol/editions/community-metadata.ts';
import { type EntityIds, entityIdsOf } from '#src/community/protocol/editions/entity-ids-of.ts';
import { nextEditionFields } from '#src/community/sync/control/next-edition.ts';
import { randomKey32 } from '#src/community/protocol/keys/key-info.ts';
import { isAtMostBytes } from '#src/community/protocol/roster/content-values.ts';
import { hasCommunityPermission, permissionsAbovePosition } from '#src/community/protocol/roster/member-permissions.ts';
import { positionOf } from '#src/community/protocol/roster/outranks.ts';
import { holdsAll, PERMISSIONS } from '#src/community/protocol/roster/permissions.ts';
import type { ControlState, Hex64, StreamRumor } from '#src/community/protocol/types.ts';
import { refusal } from './refusals.ts';

/** The state on which a member's change is planned. */
export interface RankedEdit {
  readonly state: ControlState;
  readonly communityId: Uint8Array;
  readonly actor: Pubkey;
}

export interface RankedActor {
  readonly isOwner: boolean;
  /** 0 for the owner. */
  readonly rank: number;
  readonly outranks: (position: number) => boolean;
  /**
   * Whether the actor's roles above the position include Manage roles and all these permissions. @everyone has no rank
   * and doesn't count.
   */
  readonly supports: (position: number, bits?: bigint) => boolean;
}

export function rankedActor({ banned, ownerHex, roster }: ControlState, me: Pubkey): RankedActor {
  const isOwner = me === ownerHex;
  if (!isOwner && banned.has(me)) throw refusal('banned');
  if (!hasCommunityPermission(roster, me, ownerHex, PERMISSIONS.MANAGE_ROLES)) throw refusal('needsManageRoles');
  const rank = isOwner ? 0 : positionOf(roster, me);
  return {
    isOwner,
    rank,
    outranks: (position) => isOwner || rank < position,
    supports: (position, bits = 0n) =>
      isOwner || holdsAll(permissionsAbovePosition(roster, me, position), PERMISSIONS.MANAGE_ROLES | bits),
  };
}

export function requireRankedRoster({ everyoneServed, rankedRoster, roster }: ControlState): void {
  if (!rankedRoster) throw refusal('legacyRoster');
  if (roster.everyone === undefined || everyoneServed === false) throw refusal('unreadable');
}

/** A new edition must contain everything from the current one, so that has to be available. */
export function requireServedHead({ headEditions, heads }: ControlState, entity: Hex64): void {
  if (heads.has(entity) && !headEditions.has(entity)) throw refusal('headUnserved');
}

export function checkRoleName(name: string): string {
  const trimmed = name.trim();
  if (!trimmed) throw refusal('roleNeedsName');
  if (!isAtMostBytes(trimmed, MAX_NAME_BYTES)) throw refusal('nameTooLong');
  return trimmed;
}

export const idsOf = ({ communityId }: Pick<RankedEdit, 'communityId'>): EntityIds => entityIdsOf(communityId);

/** The next edition of an entity, bound to the community as required for ranked roles. */
export function rankedEdition(
  { actor, communityId, state }: RankedEdit,
  vsk: string,
  entity: Hex64,
  content: string,
): StreamRumor {
  const fields = nextEditionFields(state, communityId, actor, entity);
  const { binding } = entityIdsOf(communityId);
  return buildControlEditionRumor({ ...fields, vsk, entityId: hexToBytes(entity), content, binding });
}

export const newEntityId = (): Hex64 => bytesToHex(randomKey32());
