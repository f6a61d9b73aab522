import { keepPreviousData, useInfiniteQuery } from '@tanstack/react-query';
import { useMuteList } from '#src/accounts/lists/mutes/use-mute-list.ts';
import type { NostrEvent, NostrFilter } from '#src/core/contracts/events.ts';
import { DISCOVER_THEMES_KEY } from '#src/core/names/query-keys.ts';
import { tagValue } from '#src/core/nostr/tags.ts';
import { useNostr } from '#src/core/relay/nostr-provider.tsx';
import { parseThemeEvent, THEME_DEFINITION_KIND } from '#src/personal/themes/theme-event.ts';
import { useDebouncedValue } from '#src/chat/composer/complete/use-debounced-value.ts';
import { useDiscoverAuthors, type DiscoverScope } from '#src/community/admin/listings/curation/use-discover-authors.ts';
import { authorsKey } from '#src/community/admin/listings/directory/directory-page.ts';
import { authorFilterGroups, authorPredicate } from '#src/community/admin/listings/fan-out-query.ts';
import { fetchFeedPage } from '#src/community/admin/listings/feed-page.ts';
import { useDiscoverRelays } from '#src/community/admin/listings/use-discover-relays.ts';
import type { EndlessFeed } from './use-endless-cards.tsx';

const STALE_MS = 30_000;

export interface DiscoverThemes {
  /** Undefined until relays have answered. */
  readonly themes: readonly NostrEvent[] | undefined;
  readonly isError: boolean;
  readonly feed: EndlessFeed;
}

/** Themes by the users of the scope, newest first. */
export function useDiscoverThemes(searchText: string, scope: DiscoverScope): DiscoverThemes {
  const { nostr } = useNostr();
  const relays = useDiscoverRelays();
  const { authors, isLoading } = useDiscoverAuthors(scope);
  const { mutedPubkeys } = useMuteList();
  const search = useDebouncedValue(searchText).trim();
  const isByAuthor = authorPredicate(authors);
  const canAsk = relays.length > 0 && authors?.length !== 0;
  const query = useInfiniteQuery({
    queryKey: [...DISCOVER_THEMES_KEY, relays, authorsKey(authors), search],
    queryFn: async ({ pageParam, signal }) => {
      const read = (words: string) =>
        fetchFeedPage(nostr, relays, {
          groups: authorFilterGroups(authors, (some) => themeFilters(some, words)),
          until: pageParam,
          isWanted: ({ kind, pubkey }) => kind === THEME_DEFINITION_KIND && isByAuthor(pubkey),
          signal,
        });
      const found = await read(search);
      // Some relays without search reject the whole request.
      const page = found.isAnswered || !search ? found : await read('');
      if (!page.isAnswered) throw new Error('No relay has answered');
      return page;
    },
    initialPageParam: undefined as number | undefined,
    getNextPageParam: ({ cursor }) => cursor,
    enabled: canAsk && !isLoading,
    placeholderData: keepPreviousData,
    staleTime: STALE_MS,
    retry: 1,
    refetchOnReconnect: true,
  });
  const events = query.data?.pages.flatMap((page) => page.events);
  const themes =
    events && ownThemes(events, search).filter(({ pubkey }) => isByAuthor(pubkey) && !mutedPubkeys.has(pubkey));
  return {
    themes: canAsk || isLoading ? themes : [],
    isError: query.isError && !themes,
    feed: {
      ...query,
      pageCount: query.data?.pages.length ?? 0,
      failedMs: query.isFetchNextPageError ? query.errorUpdatedAt : undefined,
    },
  };
}

/** Relays without search return the newest themes, which are then searched here. */
const themeFilters = (authors: NostrFilter, search: string): NostrFilter[] => {
  const filter = { kinds: [THEME_DEFINITION_KIND], ...authors };
  return search ? [filter, { ...filter, search }] : [filter];
};

/**
 * The newest edition of each theme whose title contains the text. Leaves out copies that users have saved of other
 * users' themes.
 */
function ownThemes(events: readonly NostrEvent[], search: string): NostrEvent[] {
  const newest = new Map<string, NostrEvent>();
  for (const event of events.toSorted((a, b) => b.created_at - a.created_at)) {
    const address = `${event.pubkey}:${tagValue(event.tags, 'd') ?? ''}`;
    if (!newest.has(address)) newest.set(address, event);
  }
  return [...newest.values()].filter((event) => {
    const theme = parseThemeEvent(event);
    return theme && !theme.source && theme.title.toLowerCase().includes(search.toLowerCase());
  });
}
