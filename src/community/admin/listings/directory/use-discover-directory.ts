/*
 * Combines published and boosted listings into the directory of a scope. The authors from
 * useDiscoverAuthors go to the page query and to useVouchedBoosts, which reads their boosts and
 * then the listings these refer to. mergeListings joins both results, and its output supplies the
 * ids for useShownBoosts if everyone counts. The page and boost requests wait until the curators'
 * picks are known. Most queries here keep their previous data when their key changes, so results
 * are filtered again by the current scope.
 */
import { keepPreviousData, useInfiniteQuery, useQuery } from '@tanstack/react-query';
import { useMuteList } from '#src/accounts/lists/mutes/use-mute-list.ts';
import { DISCOVER_DIRECTORY_KEY } from '#src/core/names/kv-prefixes.ts';
import { useNostr } from '#src/core/relay/nostr-provider.tsx';
import { type BoostMap, boostsByListing } from '../boost-events.ts';
import { type DiscoverAuthors, type DiscoverScope, useDiscoverAuthors } from '../curation/use-discover-authors.ts';
import { type Authors, authorPredicate } from '../fan-out-query.ts';
import { type DiscoverListing, listingKey } from '../listing-events.ts';
import { useDiscoverRelays } from '../use-discover-relays.ts';
import { useKvSeed } from '../use-kv-seed.ts';
import { fetchBoostsBy, fetchBoostsOf } from './boost-reads.ts';
import {
  authorsKey,
  BOOSTED_LISTINGS_KEY,
  directoryQueryOptions,
  type DirectoryPages,
  fetchListingsById,
} from './directory-page.ts';

const NO_BOOSTS: BoostMap = new Map();
const NO_LISTINGS: readonly DiscoverListing[] = [];
const BOOSTS_STALE_MS = 60_000;

export interface DiscoverDirectory extends Pick<DiscoverAuthors, 'packAuthors' | 'trustedAuthors'> {
  /**
   * First the listings by users in the scope, newest first, then those that they only boost. `undefined` until the
   * first answer.
   */
  readonly data: readonly DiscoverListing[] | undefined;
  /** Only boosts that count in this scope. Others don't affect the order or the level. */
  readonly boosts: BoostMap;
  /** Users whose boosts count; `null` for everyone. */
  readonly vouchers: ReadonlySet<string> | null;
  /** Keys from `listingKey`: listings that are only shown because a user in the scope boosts them. */
  readonly boostOnly: ReadonlySet<string>;
  readonly isLoading: boolean;
  /**
   * True only if the request failed and there is nothing to show.
   */
  readonly isError: boolean;
  readonly fetchNextPage: () => Promise<unknown>;
  readonly hasNextPage: boolean;
  readonly isFetchingNextPage: boolean;
  /**
   * Includes pages that add nothing to `data`, for example because their publishers are muted.
   */
  readonly pageCount: number;
  /** When loading the next page failed. Reset once a page has loaded. */
  readonly failedMs: number | undefined;
}

/** The listed communities that users in the scope have published or boosted. */
export function useDiscoverDirectory(scope: DiscoverScope): DiscoverDirectory {
  const { nostr } = useNostr();
  const relays = useDiscoverRelays();
  const { mutedPubkeys } = useMuteList();
  const { authors, isLoading: isFindingAuthors, packAuthors, trustedAuthors } = useDiscoverAuthors(scope);
  const { boostedInvites, vouchedBoosts, vouchers } = useVouchedBoosts(authors, isFindingAuthors);
  const hasAuthors = relays.length > 0 && isUsable(authors);
  const options = directoryQueryOptions(nostr, relays, authors);
  // Seeds the very cache entry that the query below reads, so both need the same key. The stored
  // page can stem from another scope; mergeListings drops what doesn't belong to this one.
  useKvSeed(hasAuthors ? DISCOVER_DIRECTORY_KEY : undefined, options.queryKey, firstPageOf);
  const query = useInfiniteQuery({
    ...options,
    enabled: hasAuthors && !isFindingAuthors,
    placeholderData: keepPreviousData,
  });
  const pages = query.data?.pages;
  // Merging on each render applies a new mute or a changed author list at once, even to pages
  // loaded earlier.
  const merged = mergeListings(pages?.flatMap(({ invites }) => invites) ?? NO_LISTINGS, boostedInvites, {
    authors,
    mutedPubkeys,
  });
  const isEveryone = vouchers === null;
  // Until the separate request has delivered something, the boosts that are already known stand
  // in.
  const { data: shownBoosts = vouchedBoosts } = useShownBoosts(merged.listings, isEveryone);
  // Boosted listings can arrive before the first page and are then shown right away. An empty list
  // means that a page has loaded but nothing in it can be shown.
  const data = pages || merged.listings.length > 0 ? merged.listings : undefined;
  // `shownBoosts` may hold data kept from an earlier scope, so it is used only while everyone
  // counts.
  return {
    data,
    boosts: isEveryone ? shownBoosts : vouchedBoosts,
    vouchers,
    boostOnly: merged.boostOnly,
    packAuthors,
    trustedAuthors,
    isLoading: query.isLoading || isFindingAuthors,
    isError: query.isError && !data?.length,
    fetchNextPage: query.fetchNextPage,
    hasNextPage: query.hasNextPage,
    isFetchingNextPage: query.isFetchingNextPage,
    pageCount: pages?.length ?? 0,
    failedMs: query.isFetchNextPageError ? query.errorUpdatedAt : undefined,
  };
}

/**
 * `null` stands for everyone and can be queried. An empty list names nobody, so there is nothing
 * to ask for.
 */
const isUsable = (authors: Authors): boolean => authors === null || authors.length > 0;

/**
 * Wraps the stored listings as a single page of an infinite query. Without a cursor, no next page
 * is offered until a relay has supplied the real first page.
 */
function firstPageOf(stored: unknown): { readonly data: DirectoryPages } | undefined {
  const { invites = NO_LISTINGS } = (stored ?? {}) as { readonly invites?: readonly DiscoverListing[] };
  return invites.length > 0
    ? { data: { pages: [{ invites, cursor: undefined }], pageParams: [undefined] } }
    : undefined;
}

/**
 * Each key in `boostOnly` belongs to an entry in `listings`.
 */
export interface ListingMerge {
  readonly listings: readonly DiscoverListing[];
  readonly boostOnly: ReadonlySet<string>;
}

/** Keeps one listing per invite link and publisher. */
export function mergeListings(
  published: readonly DiscoverListing[],
  boosted: readonly DiscoverListing[],
  { authors, mutedPubkeys }: { readonly authors: Authors; readonly mutedPubkeys: ReadonlySet<string> },
): ListingMerge {
  const isByAuthor = authorPredicate(authors);
  // A map keeps its insertion order, so the order of the two loops below is also the order on
  // display.
  const taken = new Map<string, DiscoverListing>();
  const boostOnly = new Set<string>();
  // Muted publishers are left out even if someone in the scope boosts their listing.
  const isNew = (listing: DiscoverListing) =>
    !taken.has(listingKey(listing)) && !mutedPubkeys.has(listing.source.pubkey);
  // Newest first, so that of several listings with the same key the latest is kept. With P1 from
  // 100, P2 from 200 and boosts of P1 and Q, the result is P2, P1, Q, and only Q is in
  // `boostOnly`.
  for (const listing of published.toSorted((a, b) => b.source.created_at - a.source.created_at)) {
    if (isNew(listing) && isByAuthor(listing.source.pubkey)) taken.set(listingKey(listing), listing);
  }
  // The author isn't checked here, since these listings are included for their boosts. One that is
  // already taken keeps its place among the published ones.
  for (const listing of boosted) {
    if (!isNew(listing)) continue;
    taken.set(listingKey(listing), listing);
    boostOnly.add(listingKey(listing));
  }
  return { listings: [...taken.values()], boostOnly };
}

/** The boosts by users in the scope. */
function useVouchedBoosts(authors: Authors, isFindingAuthors: boolean) {
  const { nostr } = useNostr();
  const relays = useDiscoverRelays();
  const { mutedPubkeys } = useMuteList();
  // `null` passes through unchanged, so everyone still counts; mergeListings handles muted
  // publishers separately.
  const counted = authors && authors.filter((pubkey) => !mutedPubkeys.has(pubkey));
  const hasVouchers = isUsable(counted);
  const { data: vouchedBoosts = NO_BOOSTS } = useQuery({
    queryKey: ['discover', 'boosts', relays, authorsKey(counted)],
    queryFn: async ({ signal }) => boostsByListing(await fetchBoostsBy(nostr, relays, counted, signal)),
    enabled: relays.length > 0 && !isFindingAuthors && hasVouchers,
    staleTime: BOOSTS_STALE_MS,
    placeholderData: keepPreviousData,
    // Maps can't be shared structurally, so comparing them is a waste.
    structuralSharing: false,
  });
  // Kept boosts from an earlier scope could still supply ids, hence the check for vouchers.
  // Sorting gives the same query key for the same listings in any order.
  const ids = hasVouchers ? [...vouchedBoosts.keys()].toSorted() : [];
  // The shared key prefix lets removeListingsFromDirectoryCache find these lists and remove
  // deleted entries.
  const { data: boostedInvites = NO_LISTINGS } = useQuery({
    queryKey: [...BOOSTED_LISTINGS_KEY, relays, ids],
    queryFn: ({ signal }) => fetchListingsById(nostr, relays, ids, signal),
    enabled: relays.length > 0 && ids.length > 0,
    staleTime: BOOSTS_STALE_MS,
    placeholderData: keepPreviousData,
  });
  // A disabled query can still return previous data. These checks keep it out of a scope without
  // vouchers or boosts.
  return {
    vouchedBoosts: hasVouchers ? vouchedBoosts : NO_BOOSTS,
    vouchers: counted && new Set(counted),
    boostedInvites: ids.length > 0 ? boostedInvites : NO_LISTINGS,
  };
}

/**
 * If everyone's boosts count, relays have more than they return, so those of the displayed listings are requested
 * separately.
 */
function useShownBoosts(listings: readonly DiscoverListing[], isWanted: boolean) {
  const { nostr } = useNostr();
  const relays = useDiscoverRelays();
  // No ids means no request, which is how `isWanted` switches the query off. Sorting keeps the key
  // stable when only the display order changes, while an added listing leads to a new request for
  // all of them.
  const ids = isWanted ? listings.map(({ source }) => source.id).toSorted() : [];
  return useQuery({
    queryKey: ['discover', 'shown-boosts', relays, ids],
    // The empty list says that no particular users' boosts must be included, so fetchBoostsOf
    // skips its second round of requests.
    queryFn: async ({ signal }) => boostsByListing(await fetchBoostsOf(nostr, relays, ids, [], signal)),
    enabled: relays.length > 0 && ids.length > 0,
    staleTime: BOOSTS_STALE_MS,
    placeholderData: keepPreviousData,
    structuralSharing: false,
  });
}
