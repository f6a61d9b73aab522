import type { Pubkey } from '#src/core/contracts/ids.ts';
import { loadGuestbookMembers } from '#src/community/admin/guestbook/guestbook-members.ts';
import type { Community } from '#src/community/protocol/types.ts';
import { loadFoldedControlState } from '#src/community/sync/control/fold-control.ts';

/** Who is in these communities, as far as this device knows. Whoever was banned is not. */
export async function loadFellowMembers(communities: readonly Community[]): Promise<ReadonlySet<Pubkey>> {
  const members = await Promise.all(
    communities.map(async (community) =>
      loadGuestbookMembers(community, await loadFoldedControlState(community.idHex)),
    ),
  );
  return new Set(members.flatMap((each) => [...each]));
}
