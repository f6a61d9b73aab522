// Anyone who has had keys of a community can set up a copy of it, with the real owner's editions, and lead newcomers
// there. So each root has an edition that names it, signed by a member who may rotate the community's keys.
import { bytesToHex } from '@noble/hashes/utils.js';
import { parseJsonObject } from '#src/core/shapes.ts';
import { epochKeyCommitment, signalEntityId } from '../keys/entity-ids.ts';
import { EDITION } from '../kinds.ts';
import { hasCommunityPermission } from '../roster/member-permissions.ts';
import { PERMISSIONS } from '../roster/permissions.ts';
import type { Community, ControlEdition, ControlState } from '../types.ts';

export const ROOT_SIGNAL = 'root';

type Root = Pick<Community, 'controlPk' | 'root' | 'rootEpoch'>;

/** Identifies the keys without revealing them. */
export const rootVoucherOf = ({ controlPk, root, rootEpoch }: Root) => ({
  epoch: Number(rootEpoch),
  commitment: bytesToHex(epochKeyCommitment(rootEpoch, root)),
  control_pk: controlPk ?? null,
});

export const isRootVoucher = ({ content, vsk }: Pick<ControlEdition, 'content' | 'vsk'>): boolean =>
  vsk === EDITION.signal && typeof parseJsonObject(content)?.commitment === 'string';

/** `state`: determines whose signatures count. */
export function isRootVouched(
  editions: readonly ControlEdition[],
  { banned, ownerHex, roster }: Pick<ControlState, 'banned' | 'ownerHex' | 'roster'>,
  community: Root & Pick<Community, 'id'>,
): boolean {
  const entity = bytesToHex(signalEntityId(community.id, ROOT_SIGNAL));
  const wanted = rootVoucherOf(community);
  return editions.some(({ author, content, entityId, vsk }) => {
    if (vsk !== EDITION.signal || bytesToHex(entityId) !== entity || banned.has(author)) return false;
    const { commitment, control_pk: controlPk, epoch } = parseJsonObject(content) ?? {};
    const isMeant = epoch === wanted.epoch && commitment === wanted.commitment && controlPk === wanted.control_pk;
    return isMeant && hasCommunityPermission(roster, author, ownerHex, PERMISSIONS.BAN);
  });
}
