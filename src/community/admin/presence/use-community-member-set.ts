import type { Pubkey } from '#src/core/contracts/ids.ts';
import { currentMembers } from '#src/community/protocol/guestbook/latest-guestbook-states.ts';
import type { Community } from '#src/community/protocol/types.ts';
import { useControlState } from '#src/community/sync/control/use-control-state.ts';
import { useGuestbook } from '../guestbook/use-guestbook.ts';
import { withStaff } from './with-staff.ts';

/** Who counts as a member, without looking at what people write. */
export function useCommunityMemberSet(community: Community | undefined, me: Pubkey | undefined): ReadonlySet<Pubkey> {
  const { data: control } = useControlState(community, false);
  const { coalesced = new Map(), refound } = useGuestbook(community, { poll: false });
  const members = currentMembers(coalesced, new Map(), control?.banned ?? new Set(), control?.bannedAt, refound);
  return withStaff(members, control, community?.owner, me);
}
