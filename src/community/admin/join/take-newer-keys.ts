import { nowMs } from '#src/core/clock.ts';
import { parseInviteLink } from '#src/community/protocol/invites/invite-link.ts';
import type { Community } from '#src/community/protocol/types.ts';
import { entryFromInviteBundle } from './invite-entry.ts';
import { type JoinAccess, openInviteInto } from './join-from-invite.ts';

/**
 * For a member whom the others have left behind without knowing: takes the keys to which the member's own link leads by now.
 * Tells whether they are newer ones.
 */
export async function takeNewerKeys(access: JoinAccess, community: Community, inviteRef: string): Promise<boolean> {
  const invite = parseInviteLink(inviteRef);
  if (!invite) return false;
  // Whoever leaves while the link is being opened has left.
  const startedAtMs = nowMs();
  const bundle = await openInviteInto(access, invite, community.idHex);
  if (BigInt(bundle.root_epoch) <= community.rootEpoch) return false;
  const entry = { ...entryFromInviteBundle(bundle, { inviteRef }), added_at: startedAtMs };
  await access.changeList({ type: 'add', entry });
  return true;
}
