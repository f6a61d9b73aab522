// Members can recommend a listed community for a month. This requires proof of work, so that the counts are meaningful.
import { hexToBytes } from '@noble/hashes/utils.js';
import { countLeadingZeroBits } from '#src/accounts/signers/leading-zero-bits.ts';
import type { DiscoverBoost } from '#src/core/boosts.ts';
import { nowSeconds } from '#src/core/clock.ts';
import type { NostrEvent } from '#src/core/contracts/events.ts';
import { isHex64 } from '#src/core/contracts/ids.ts';
import { tagValues } from '#src/core/nostr/tags.ts';
import { deletedKeys, deletionOf, type ListingRequest } from './listing-events.ts';

/** Labels (NIP-32). */
export const BOOST_KIND = 1985;
export const BOOST_LABEL_NAMESPACE = 'sarvik.discover';
export const BOOST_LABEL = 'boost';
/** How long a boost counts. */
export const BOOST_WINDOW_SECONDS = 2_592_000;
const BOOST_POW_BITS = 18;
/** Tolerance for fast clocks. Boosts dated further in the future would never expire and always rank first. */
export const MAX_AHEAD_SECS = 300;

/** One boost covers all listings of a community. */
export const buildBoostEvent = (listingIds: readonly string[]): ListingRequest => ({
  kind: BOOST_KIND,
  content: '',
  tags: [
    ['L', BOOST_LABEL_NAMESPACE],
    ['l', BOOST_LABEL, BOOST_LABEL_NAMESPACE],
    ...[...new Set(listingIds)].map((id) => ['e', id]),
    ['alt', 'Discover: boosted community'],
    // The signer fills in the nonce.
    ['nonce', '', String(BOOST_POW_BITS)],
  ],
});

export const buildBoostDeletion = (boostIds: readonly string[]): ListingRequest => deletionOf(boostIds, BOOST_KIND);

export const boostWindowStart = (nowSecs = nowSeconds()): number => nowSecs - BOOST_WINDOW_SECONDS;

const hasBoostPow = ({ id }: NostrEvent): boolean =>
  isHex64(id) && countLeadingZeroBits(hexToBytes(id)) >= BOOST_POW_BITS;

const hasBoostLabel = ({ tags }: NostrEvent): boolean =>
  tags.some(([name, label, space]) => name === 'l' && label === BOOST_LABEL && space === BOOST_LABEL_NAMESPACE);

/** By listing id: one boost per user, oldest first. */
export type BoostMap = ReadonlyMap<string, readonly DiscoverBoost[]>;

/** Extracts the valid boosts from labels and their deletions. */
export function boostsByListing(events: readonly NostrEvent[], nowSecs = nowSeconds()): BoostMap {
  const deleted = deletedKeys(events);
  const counted = events.filter(
    (event) =>
      event.kind === BOOST_KIND &&
      event.created_at >= boostWindowStart(nowSecs) &&
      event.created_at <= nowSecs + MAX_AHEAD_SECS &&
      !deleted.has(`${event.pubkey}:${event.id}`) &&
      hasBoostLabel(event) &&
      hasBoostPow(event),
  );
  const byListing = new Map<string, DiscoverBoost[]>();
  for (const event of counted) {
    for (const listing of new Set(tagValues(event.tags, 'e').filter(isHex64))) {
      const boosts = byListing.get(listing) ?? [];
      boosts.push({ pubkey: event.pubkey, event });
      byListing.set(listing, boosts);
    }
  }
  return new Map([...byListing].map(([listing, boosts]) => [listing, newestPerBooster(boosts)]));
}

/** One boost per user, no matter how many of the listings they boosted. */
export const latestBoostsForListings = (boosts: BoostMap, listingIds: readonly string[]): DiscoverBoost[] =>
  newestPerBooster(listingIds.flatMap((id) => boosts.get(id) ?? []));

function newestPerBooster(boosts: readonly DiscoverBoost[]): DiscoverBoost[] {
  const newest = new Map<string, DiscoverBoost>();
  for (const boost of boosts) {
    const known = newest.get(boost.pubkey);
    if (!known || known.event.created_at < boost.event.created_at) newest.set(boost.pubkey, boost);
  }
  return [...newest.values()].toSorted((a, b) => a.event.created_at - b.event.created_at);
}

/**
 * `vouchers`: the users whose boosts count; `null` for all. `excluded`: the community's own publisher, whose boosts
 * never count.
 */
export const filterBoostsByVouchers = (
  boosts: readonly DiscoverBoost[],
  vouchers: ReadonlySet<string> | null,
  excluded: string | undefined,
): DiscoverBoost[] => boosts.filter(({ pubkey }) => pubkey !== excluded && (vouchers === null || vouchers.has(pubkey)));
