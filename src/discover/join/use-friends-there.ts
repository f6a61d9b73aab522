import { useQuery } from '@tanstack/react-query';
import { useFollowList } from '#src/accounts/lists/follows/use-follow-list.ts';
import { nowMs } from '#src/core/clock.ts';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import type { RelayPool } from '#src/core/contracts/relay.ts';
import { useNostr } from '#src/core/relay/nostr-provider.tsx';
import { deriveGuestbookState } from '#src/community/sync/control/derive-guestbook-state.ts';
import { loadStoredGuestbook } from '#src/community/admin/guestbook/guestbook-rumors-query.ts';
import { entryFromInviteBundle } from '#src/community/admin/join/invite-entry.ts';
import type { InviteBundle } from '#src/community/protocol/invites/types.ts';
import { readGuestbookPlane } from '#src/community/sync/control/planes/read-planes.ts';
import { communityFromEntry } from '#src/community/sync/list/join-material.ts';

/** Query key of a community's members, as these relays know them. */
const joinedMembersKey = (communityId: string, rootEpoch: number, relays: readonly string[]) =>
  ['tavrine', 'joined-members', communityId, rootEpoch, relays.join()] as const;

/** Friends who are already in the community. Those who joined first come first. */
export function useFriendsThere(bundle: InviteBundle): readonly Pubkey[] {
  const { nostr } = useNostr();
  const follows = new Set(useFollowList().data?.pubkeys);
  const { data: joined = [] } = useQuery({
    queryKey: joinedMembersKey(bundle.community_id, bundle.root_epoch, bundle.relays),
    // The invite names these relays, so they must not learn who is asking.
    queryFn: () => loadJoinedMembers(nostr.asGuest, bundle),
    enabled: follows.size > 0,
    staleTime: Infinity,
    retry: false,
  });
  return joined.filter((pubkey) => follows.has(pubkey));
}

/** Uses the keys from the invite. */
async function loadJoinedMembers(pool: Pick<RelayPool, 'relay'>, bundle: InviteBundle): Promise<Pubkey[]> {
  const community = communityFromEntry(entryFromInviteBundle(bundle));
  if (!community) return [];
  await readGuestbookPlane(pool, community);
  const rumors = await loadStoredGuestbook(community);
  const { coalesced } = deriveGuestbookState(community, rumors, undefined, undefined, nowMs());
  return [...coalesced]
    .filter(([, { state }]) => state === 'join')
    .toSorted(([, a], [, b]) => a.ms - b.ms)
    .map(([pubkey]) => pubkey);
}
