import { filterBoostsByVouchers } from '#src/community/admin/listings/boost-events.ts';
import { type DiscoverListing, listingKey } from '#src/community/admin/listings/listing-events.ts';
import type { DiscoverBoosts } from '../cards/boost-context.ts';
import type { ResolvedListing } from '../cards/community-listing-card.tsx';

export interface ListingsToOrder extends DiscoverBoosts {
  /** Newest first. */
  readonly listings: readonly DiscoverListing[];
  /** Reported by the cards, by `listingKey`. */
  readonly resolved: ReadonlyMap<string, ResolvedListing>;
  readonly curated: readonly string[];
  /** The account, and the users that it follows. */
  readonly trusted: readonly string[];
}

/**
 * Most boosted first, counting only the users whose boosts count here. Then come the listings of curators, of friends,
 * and of all others. Each community appears once.
 */
export function orderListings({
  boosts,
  curated,
  listings,
  resolved,
  trusted,
  vouchers,
}: ListingsToOrder): DiscoverListing[] {
  const tiers = [new Set(curated), new Set(trusted)];
  const rankOf = (listing: DiscoverListing) => {
    const { source } = listing;
    const owner = resolved.get(listingKey(listing))?.owner ?? source.pubkey;
    const boosters = filterBoostsByVouchers(boosts.get(source.id) ?? [], vouchers, owner).length;
    const tier = tiers.findIndex((people) => people.has(owner));
    return boosters > 0 ? -boosters : tier < 0 ? tiers.length : tier;
  };
  const ranks = new Map(listings.map((listing) => [listing, rankOf(listing)]));
  const seen = new Set<string>();
  return listings
    .toSorted((a, b) => ranks.get(a)! - ranks.get(b)!)
    .filter((listing) => {
      const communityId = resolved.get(listingKey(listing))?.communityId;
      if (communityId === undefined) return true;
      const isFirst = !seen.has(communityId);
      seen.add(communityId);
      return isFirst;
    });
}
