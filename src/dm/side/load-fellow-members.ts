import type { Pubkey } from '#src/core/contracts/ids.ts';
import { loadGuestbookMembers } from '#src/community/admin/guestbook/guestbook-members.ts';
import type { Community } from '#src/community/protocol/types.ts';
import { loadFoldedControlState } from '#src/community/sync/control/fold-control.ts';

/** The members of these communities as known on this device, without banned ones. */
export async function loadFellowMembers(communities: readonly Community[]): Promise<ReadonlySet<Pubkey>> {
  const members = await Promise.all(
    communities.map(async (community) =>
      loadGuestbookMembers(community, await loadFoldedControlState(community.idHex)),
    ),
  );
  return new Set(members.flatMap((each) => [...each]));
}
