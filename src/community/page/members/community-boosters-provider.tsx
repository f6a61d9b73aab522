import { useMemo, type ReactNode } from 'react';
import { MemberBoostersContext } from '#src/chat/timeline/panels/members/member-boosters.ts';
import { useCommunityBoosts } from '#src/community/admin/listings/use-community-boosts.ts';
import { useDiscoverListings } from '#src/community/admin/listings/use-discover-listings.ts';
import { useIsSettled } from '#src/core/use-is-settled.ts';
import { useCommunityPage } from '#src/community/view/community-page.ts';

/**
 * Provides the members who boost the community. Only queries relays while a member list is open and the page has
 * settled.
 */
export function CommunityBoostersProvider({ children }: { readonly children: ReactNode }) {
  const { control, isDissolved, me, members } = useCommunityPage();
  const isSettled = useIsSettled();
  const enabled = isSettled && me !== undefined && !isDissolved;
  const { listings } = useDiscoverListings(control, { enabled });
  const { boosts } = useCommunityBoosts(listings, members, { enabled });
  const names = boosts
    .map(({ pubkey }) => pubkey)
    .toSorted()
    .join();
  // Returns the same set while its content is unchanged, because all rows use it.
  const boosters = useMemo(() => new Set(names ? names.split(',') : []), [names]);
  return <MemberBoostersContext value={boosters}>{children}</MemberBoostersContext>;
}
