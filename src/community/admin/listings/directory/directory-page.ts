/*
 * Loads listings from the relays page by page, removes deleted ones and stores the first page as a
 * fallback. directoryQueryOptions connects loadDirectoryPage to an infinite query, in which the
 * cursor of one page becomes the `until` of the next. fetchListingsById reads individual listings
 * outside this paging. removeListingsFromDirectoryCache edits the cached pages, the cached boosted
 * listings and the stored page, so it depends on the keys and shapes used by the others.
 */
import type { InfiniteData, QueryClient } from '@tanstack/react-query';
import { chunksOf } from '#src/core/chunks-of.ts';
import { nowSeconds } from '#src/core/clock.ts';
import { fnv1a32 } from '#src/core/fnv1a.ts';
import { DISCOVER_DIRECTORY_KEY } from '#src/core/names/kv-prefixes.ts';
import { getLocalDb } from '#src/core/store/local-db.ts';
import { MAX_AHEAD_SECS } from '../boost-events.ts';
import {
  authorFilterGroups,
  authorPredicate,
  type Authors,
  dedupeEvents,
  type DiscoverPool,
  FILTER_SIZE,
  fanOutOrFail,
} from '../fan-out-query.ts';
import { fetchFeedPage } from '../feed-page.ts';
import { DISCOVER_LISTING_KIND, type DiscoverListing, newestListings } from '../listing-events.ts';
import { fetchDeletions } from './fetch-deletions.ts';

export interface DirectoryPage {
  readonly invites: readonly DiscoverListing[];
  /**
   * Where the next page starts. `undefined` tells the infinite query that there is no further
   * page.
   */
  readonly cursor: number | undefined;
}

export type DirectoryPages = InfiniteData<DirectoryPage, number | undefined>;

/**
 * All directory queries start with this key, so one filter reaches them for every set of relays
 * and authors.
 */
export const DIRECTORY_KEY = ['discover', 'directory-infinite'] as const;
const DIRECTORY_STALE_MS = 30_000;
export const BOOSTED_LISTINGS_KEY = ['discover', 'boosted-listings'] as const;

/** A short key for lists of thousands of authors. */
export const authorsKey = (authors: Authors): string | null =>
  authors && `${authors.length}:${fnv1a32(authors.join())}`;

/** Options for an infinite query. */
export const directoryQueryOptions = (pool: DiscoverPool, relays: readonly string[], authors: Authors) => ({
  queryKey: [...DIRECTORY_KEY, relays, authorsKey(authors)] as const,
  queryFn: ({ pageParam, signal }: { readonly pageParam: number | undefined; readonly signal: AbortSignal }) =>
    loadDirectoryPage(pool, relays, authors, signal, pageParam),
  initialPageParam: undefined as number | undefined,
  getNextPageParam: ({ cursor }: DirectoryPage) => cursor,
  staleTime: DIRECTORY_STALE_MS,
  retry: 1,
  refetchOnReconnect: true,
});

/** The first page is cached, and is shown when no relay answers. */
async function loadDirectoryPage(
  pool: DiscoverPool,
  relays: readonly string[],
  authors: Authors,
  signal: AbortSignal,
  until: number | undefined,
): Promise<DirectoryPage> {
  const groups = authorFilterGroups(authors, (some) => [{ kinds: [DISCOVER_LISTING_KIND], ...some }]);
  const isByAuthor = authorPredicate(authors);
  const { cursor, events, isAnswered } = await fetchFeedPage(pool, relays, {
    groups,
    until,
    signal,
    // Kind and author are checked here as well as in the filters, because a relay's answer need
    // not match what was asked.
    isWanted: ({ kind, pubkey }) => kind === DISCOVER_LISTING_KIND && isByAuthor(pubkey),
  });
  // This must come before the check of `isAnswered`, so that a cancelled request doesn't go on to
  // return the stored page as its result.
  signal.throwIfAborted();
  if (!isAnswered) {
    // Only the first page has a stored substitute. The seed may come from another scope, hence the
    // filter by author: with A in scope and listings by A and B stored, only A's are returned.
    const kept = until === undefined ? await readDirectorySeed() : [];
    const invites = kept.filter(({ source }) => isByAuthor(source.pubkey));
    // It isn't known whether there are more.
    if (invites.length === 0) throw new Error('No relay has answered');
    return { invites, cursor: undefined };
  }
  const invites = newestListings(events, await fetchDeletions(pool, relays, events, signal));
  // fetchDeletions doesn't reject when it is aborted but returns what it has, possibly nothing.
  // Without this check, a cancelled request could write deleted listings back to the store.
  signal.throwIfAborted();
  // An empty first page leaves the stored one in place, and later pages never overwrite it.
  if (until === undefined && invites.length > 0) await writeDirectorySeed(invites);
  return { invites, cursor };
}

/** Listings that haven't been deleted, regardless of their publisher. */
export async function fetchListingsById(
  pool: DiscoverPool,
  relays: readonly string[],
  ids: readonly string[],
  signal?: AbortSignal,
): Promise<DiscoverListing[]> {
  // Each group becomes a request of its own to each relay. 700 ids give groups of 300, 300 and
  // 100.
  const groups = chunksOf(ids, FILTER_SIZE).map((some) => [{ kinds: [DISCOVER_LISTING_KIND], ids: some }]);
  const asked = new Set(ids);
  // Tolerates clocks that run somewhat ahead; events dated later than this are dropped.
  const latest = nowSeconds() + MAX_AHEAD_SECS;
  const events = dedupeEvents(await fanOutOrFail(pool, relays, groups, signal)).filter(
    (event) => asked.has(event.id) && event.created_at <= latest,
  );
  return newestListings(events, await fetchDeletions(pool, relays, events, signal));
}

/** The listings that Discover showed last, for any scope. */
async function readDirectorySeed(): Promise<readonly DiscoverListing[]> {
  // A failed read counts as an empty seed, so callers need no error handling of their own.
  const stored = await getLocalDb()
    .kv.get(DISCOVER_DIRECTORY_KEY)
    .catch(() => undefined);
  return (stored as { readonly invites?: readonly DiscoverListing[] } | undefined)?.invites ?? [];
}

const writeDirectorySeed = (invites: readonly DiscoverListing[]): Promise<void> =>
  getLocalDb()
    .kv.set(DISCOVER_DIRECTORY_KEY, { invites })
    .catch(() => {}); // Only a cache.

/** Removes deleted listings from the page without waiting for the relays. */
export async function removeListingsFromDirectoryCache(
  queryClient: QueryClient,
  isGone: (listing: DiscoverListing) => boolean,
): Promise<void> {
  const standing = (invites: readonly DiscoverListing[]) => invites.filter((listing) => !isGone(listing));
  // A request in progress would bring them back.
  await queryClient.cancelQueries({ queryKey: DIRECTORY_KEY });
  // Cursors and the number of pages stay as they are, even if a page becomes empty, so paging
  // continues from the same place. Queries without data are left alone.
  queryClient.setQueriesData<DirectoryPages>(
    { queryKey: DIRECTORY_KEY },
    (data) => data && { ...data, pages: data.pages.map((page) => ({ ...page, invites: standing(page.invites) })) },
  );
  // Boosted listings are cached as a plain list rather than in pages, so they need their own
  // update.
  queryClient.setQueriesData<readonly DiscoverListing[]>(
    { queryKey: BOOSTED_LISTINGS_KEY },
    (all) => all && standing(all),
  );
  // The stored page has to change too, or the listings could return from it later. It is only
  // written if it contains one of them.
  const seed = await readDirectorySeed();
  if (seed.some(isGone)) await writeDirectorySeed(standing(seed));
  // Reloads in the background to replace the requests cancelled above. Callers don't wait for it.
  void queryClient.invalidateQueries({ queryKey: DIRECTORY_KEY });
}
