import { useMemo, type ReactNode } from 'react';
import { MemberBoostersContext } from '#src/chat/timeline/panels/members/member-boosters.ts';
import { useCommunityBoosts } from '#src/community/admin/listings/use-community-boosts.ts';
import { useDiscoverListings } from '#src/community/admin/listings/use-discover-listings.ts';
import { useIsSettled } from '#src/core/use-is-settled.ts';
import { useCommunityPage } from '#src/community/view/community-page.ts';

/** Tells the list of members who of them boosts the community. Nothing is asked for while no list is open, or on a page that has just been. */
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
  // The same set as long as the same people boost, since all rows read it.
  const boosters = useMemo(() => new Set(names ? names.split(',') : []), [names]);
  return <MemberBoostersContext value={boosters}>{children}</MemberBoostersContext>;
}
