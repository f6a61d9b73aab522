// The lists of themes that Discover has loaded. They are changed directly, because relays may still return the old state.
import type { InfiniteData, QueryClient } from '@tanstack/react-query';
import type { Rumor } from '#src/core/contracts/events.ts';
import { DISCOVER_THEMES_KEY } from '#src/core/names/query-keys.ts';
import { editionAddress } from '#src/core/relay/newest-editions.ts';

interface ThemePage {
  readonly events: readonly Rumor[];
}

/** Adds a theme, or replaces its previous edition. A new theme isn't added to search results. */
export function showInDiscover(queryClient: QueryClient, theme: Rumor, isEdited: boolean): void {
  changeLists(queryClient, (search, pages) =>
    search && !isEdited
      ? pages
      : without(pages, theme).map((page, index) => (index === 0 ? { ...page, events: [theme, ...page.events] } : page)),
  );
}

export function removeFromDiscover(queryClient: QueryClient, theme: Rumor): void {
  changeLists(queryClient, (_, pages) => without(pages, theme));
}

const without = (pages: readonly ThemePage[], theme: Rumor): ThemePage[] =>
  pages.map((page) => ({
    ...page,
    events: page.events.filter((event) => editionAddress(event) !== editionAddress(theme)),
  }));

function changeLists(
  queryClient: QueryClient,
  change: (search: unknown, pages: readonly ThemePage[]) => readonly ThemePage[],
): void {
  for (const [queryKey] of queryClient.getQueriesData({ queryKey: DISCOVER_THEMES_KEY })) {
    queryClient.setQueryData<InfiniteData<ThemePage>>(
      queryKey,
      (data) => data && { ...data, pages: [...change(queryKey.at(-1), data.pages)] },
    );
  }
  void queryClient.invalidateQueries({ queryKey: DISCOVER_THEMES_KEY, refetchType: 'none' });
}
