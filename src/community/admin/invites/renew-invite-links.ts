import { hasCommunityPermission } from '#src/community/protocol/roster/member-permissions.ts';
import { PERMISSIONS } from '#src/community/protocol/roster/permissions.ts';
import type { Epoch } from '#src/community/protocol/types.ts';
import { foldControlPlaneExhaustive } from '#src/community/sync/control/fold-whole-control.ts';
import { findSeveredEpoch } from '#src/community/sync/rekey/severed-epoch.ts';
import type { InviteAccess } from './invite-access.ts';
import { refreshInviteLinks } from './refresh-invite-links.ts';
import { ownInviteLinks, revokeOwnInviteLinks } from './revoke-invite-links.ts';

/**
 * Call this after the community got a new root. `severedEpoch`: the root epoch that started with a lock-out; the
 * account's links from before it are revoked. Does nothing about links of an account that may no longer invite. Rejects
 * if some of the remaining links still lead to the old keys.
 */
export async function renewInviteLinks(access: InviteAccess, severedEpoch: Epoch = 0n): Promise<void> {
  if ((await ownInviteLinks(access)).length === 0) return;
  const { community, pool, user } = access;
  const read = await foldControlPlaneExhaustive(pool, community);
  if (!read) throw new Error('the community could not be read to the end');
  if (severedEpoch > 0n) await revokeOwnInviteLinks(access, { beforeEpoch: severedEpoch });
  const { banned, ownerHex, roster } = read.folded;
  const mayInvite = hasCommunityPermission(roster, user.pubkey, ownerHex, PERMISSIONS.CREATE_INVITE);
  if (!mayInvite || banned.has(user.pubkey)) return;
  await refreshInviteLinks(access, await findSeveredEpoch(pool, community));
}
