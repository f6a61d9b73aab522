import { nowMs } from '#src/core/clock.ts';
import { isRootVouched } from '#src/community/protocol/fold/root-voucher.ts';
import { parseInviteLink } from '#src/community/protocol/invites/invite-link.ts';
import type { Community } from '#src/community/protocol/types.ts';
import { foldControlFromStore } from '#src/community/sync/control/fold-control.ts';
import { communityFromEntry } from '#src/community/sync/list/join-material.ts';
import { openDoor } from '../invites/open-door.ts';
import { entryFromInviteBundle } from './invite-entry.ts';
import { type JoinAccess, openInviteInto } from './join-from-invite.ts';
import { readInviteEntries } from './pre-join-checks.ts';

/**
 * For a member who missed a change of keys: takes the keys that the member's own invite link leads to by now. Resolves
 * to whether they are newer and were signed for by a member known to have that permission.
 */
export async function takeNewerKeys(access: JoinAccess, community: Community, inviteRef: string): Promise<boolean> {
  const invite = parseInviteLink(inviteRef);
  if (!invite) return false;
  // If the user leaves while the link is being opened, the later leave counts.
  const startedAtMs = nowMs();
  const bundle = await openInviteInto(access, invite, community.idHex);
  if (BigInt(bundle.root_epoch) <= community.rootEpoch) return false;
  const entry = { ...entryFromInviteBundle(bundle, { inviteRef }), added_at: startedAtMs };
  if (invite.linkSigner !== openDoor()) {
    const next = communityFromEntry(entry);
    if (!next) return false;
    const { editions } = await readInviteEntries(access.pool, next);
    if (!isRootVouched(editions, await foldControlFromStore(community), next)) return false;
  }
  await access.changeList({ type: 'add', entry });
  return true;
}
