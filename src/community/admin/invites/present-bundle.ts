import { type BundleOptions, communityInviteBundle } from '#src/community/protocol/invites/community-invite-bundle.ts';
import type { InviteBundle } from '#src/community/protocol/invites/types.ts';
import type { ControlState } from '#src/community/protocol/types.ts';
import type { InviteAccess } from './invite-access.ts';

/** The bundle that the account's invites currently lead to. */
export function presentBundle(
  { community, user }: Pick<InviteAccess, 'community' | 'user'>,
  { heads, metadata }: ControlState,
  options: Omit<BundleOptions, 'metaVersion'> = {},
): InviteBundle {
  const metaVersion = Number(heads.get(community.idHex)?.version ?? 0);
  return communityInviteBundle(community, user.pubkey, metadata, { ...options, metaVersion });
}
