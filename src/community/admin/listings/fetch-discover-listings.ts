import { chunksOf } from '#src/core/chunks-of.ts';
import type { NostrFilter } from '#src/core/contracts/events.ts';
import { DELETION_KIND } from '#src/core/nostr/kinds.ts';
import { queryRelaySet, type ReadingPool } from '#src/core/relay/relay-set-query.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { translate } from '#src/i18n/translate.ts';
import { DISCOVER_LISTING_KIND, type DiscoverListing, listingFromEvent, liveListings } from './listing-events.ts';

const TEXTS = messageDescriptorMap({
  noneAnswered: { id: 'useDiscoverListings.noRelayAnswered', defaultMessage: 'No Discover relay answered.' },
  noneAnsweredDeletions: {
    id: 'useDiscoverListings.noRelayAnsweredDeletions',
    defaultMessage: 'No Discover relay answered the deletions read.',
  },
});

const TIMEOUT_MS = 8_000;
const LISTINGS_PER_FILTER = 500;
const DELETIONS_PER_FILTER = 200;

/** It couldn't be determined whether something is listed. */
class DiscoverReadError extends Error {
  override readonly name = 'DiscoverReadError';
}

export interface ListingQuery {
  readonly linkSigners: ReadonlySet<string>;
  readonly authors: readonly string[];
  /** Also include recent listings by others, since anyone who has a link can list it. */
  readonly includeRecent?: boolean;
  /** Reject if deletions couldn't be read. */
  readonly isStrict?: boolean;
}

/** The current listings of these invite links, newest first. */
export async function fetchDiscoverListings(
  pool: ReadingPool,
  relays: readonly string[],
  { authors, includeRecent = false, isStrict = false, linkSigners }: ListingQuery,
  signal?: AbortSignal,
): Promise<readonly DiscoverListing[]> {
  const latest = { kinds: [DISCOVER_LISTING_KIND], limit: LISTINGS_PER_FILTER };
  const filters = [
    ...(authors.length > 0 ? [{ ...latest, authors: [...new Set(authors)] }] : []),
    ...(includeRecent ? [latest] : []),
  ];
  if (relays.length === 0 || linkSigners.size === 0 || filters.length === 0) return [];
  const read = (wanted: readonly NostrFilter[]) =>
    queryRelaySet(pool, relays, wanted, signal, { timeoutMs: TIMEOUT_MS });

  const found = await read(filters);
  if (found.answered.length === 0) throw new DiscoverReadError(translate(TEXTS.noneAnswered));
  const listings = found.events.filter((event) => {
    const listing = event.kind === DISCOVER_LISTING_KIND && listingFromEvent(event);
    return listing && linkSigners.has(listing.linkSigner);
  });
  if (listings.length === 0) return [];
  const publishers = [...new Set(listings.map(({ pubkey }) => pubkey))];
  const deletions = await read(
    chunksOf(listings, DELETIONS_PER_FILTER).map((some) => ({
      kinds: [DELETION_KIND],
      authors: publishers,
      '#e': some.map(({ id }) => id),
    })),
  );
  if (isStrict && deletions.answered.length === 0) {
    throw new DiscoverReadError(translate(TEXTS.noneAnsweredDeletions));
  }
  return liveListings([...listings, ...deletions.events], linkSigners);
}
