import { CloudOff, Users } from 'lucide-react';
import { startTransition, useDeferredValue, useMemo, useState } from 'react';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { EmptyState } from '#src/shell/ui/status/empty-state.tsx';
import { useDebouncedValue } from '#src/chat/composer/complete/use-debounced-value.ts';
import type { DiscoverScope } from '#src/community/admin/listings/curation/use-discover-authors.ts';
import {
  useDiscoverDirectory,
  type DiscoverDirectory,
} from '#src/community/admin/listings/directory/use-discover-directory.ts';
import { type DiscoverListing, listingKey } from '#src/community/admin/listings/listing-events.ts';
import { DiscoverBoostContext } from '../cards/boost-context.ts';
import { CommunityListingCardSkeleton } from '../cards/card-skeletons.tsx';
import type { ShownCommunity } from '../cards/community-activity.ts';
import { CommunityListingCard, type ResolvedListing } from '../cards/community-listing-card.tsx';
import { CreateCommunityCard } from '../cards/create-community-card.tsx';
import { CardGrid } from './card-grid.tsx';
import { orderListings } from './order-listings.ts';
import { RELAYS_ERROR } from './relays-error.ts';
import { useCommunityActivity } from './use-community-activity.ts';
import { useEndlessCards, type EndlessFeed } from './use-endless-cards.tsx';

const EMPTY = messageDescriptorMap({
  you: {
    id: 'discoverPage.communities.emptyYou',
    defaultMessage: "You haven't listed a community yet. Add one and it'll show up here.",
  },
  friends: {
    id: 'discoverPage.communities.emptyFriends',
    defaultMessage: 'None of the people you follow have listed a community yet. Yours could be the first.',
  },
  network: {
    id: 'discoverPage.communities.emptyCurated',
    defaultMessage: 'None of the authors Discover is showing have listed a community yet. Yours could be the first.',
  },
});

const SKELETONS = 11;

interface GridProps {
  /** The search text. */
  readonly query: string;
  readonly scope: DiscoverScope;
}

export function CommunityGrid({ query, scope }: GridProps) {
  const { formatMessage } = useAppIntl();
  const directory = useDiscoverDirectory(scope);
  if (directory.isError) return <EmptyState icon={<CloudOff />}>{formatMessage(RELAYS_ERROR)}</EmptyState>;
  const isWaiting = directory.isLoading && !directory.data;
  const listings = directory.data ?? [];
  return (
    <>
      <ListedCommunities {...{ directory, isWaiting, listings, query }} />
      {listings.length === 0 && !isWaiting && <EmptyState icon={<Users />}>{formatMessage(EMPTY[scope])}</EmptyState>}
    </>
  );
}

export interface ListedCommunitiesProps extends Pick<GridProps, 'query'> {
  readonly listings: readonly DiscoverListing[];
  /** Whether the first listings are still loading. A dialog opened from the first card stays open when they arrive. */
  readonly isWaiting?: boolean;
  readonly directory: Pick<DiscoverDirectory, 'boostOnly' | 'boosts' | 'packAuthors' | 'trustedAuthors' | 'vouchers'> &
    EndlessFeed;
}

export function ListedCommunities({ directory, isWaiting, listings, query }: ListedCommunitiesProps) {
  const { boostOnly, boosts, packAuthors: curated, trustedAuthors: trusted, vouchers } = directory;
  // Searching looks into every card, which must not slow down typing.
  const filter = useDeferredValue(useDebouncedValue(query).trim());
  const [resolved, onResolved] = useReports<ResolvedListing>();
  const [shown, onShown] = useReports<ShownCommunity>();
  const activeSecs = useCommunityActivity(shown);
  // Memoized, because scrolling only shows more of the same order.
  const ordered = useMemo(
    () => orderListings({ listings, resolved, boosts, vouchers, curated, trusted }),
    [listings, resolved, boosts, vouchers, curated, trusted],
  );
  // Searching needs all cards, because each one knows its name only after opening its link.
  const { drawn, end } = useEndlessCards(listings.length, directory, filter !== '');
  return (
    <DiscoverBoostContext value={{ boosts, vouchers }}>
      <CardGrid of="communities">
        <CreateCommunityCard />
        {isWaiting &&
          Array.from({ length: SKELETONS }, (_, index) => <CommunityListingCardSkeleton key={`waiting ${index}`} />)}
        {ordered.slice(0, drawn).map((listing) => (
          <CommunityListingCard
            key={listingKey(listing)}
            {...{ listing, filter, onResolved, onShown }}
            needsBoost={boostOnly.has(listingKey(listing))}
            lastActiveSecs={activeSecs.get(listingKey(listing))}
          />
        ))}
      </CardGrid>
      {end}
    </DiscoverBoostContext>
  );
}

/** Reports of the cards, by `listingKey`. */
function useReports<Report>() {
  const [reports, setReports] = useState<ReadonlyMap<string, Report>>(new Map());
  const report = (key: string, next: Report | null) =>
    startTransition(() =>
      setReports((before) => {
        if (next === null && !before.has(key)) return before;
        const after = new Map(before);
        if (next === null) after.delete(key);
        else after.set(key, next);
        return after;
      }),
    );
  return [reports, report] as const;
}
