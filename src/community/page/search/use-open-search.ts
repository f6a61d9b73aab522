import { useLocation } from '#src/shell/routes/router.tsx';
import { SEARCH_READ_LIMIT } from '#src/community/sync/store/message-search.ts';
import { useChannelTools } from '#src/community/view/channel/channel-tools.ts';
import { EMPTY_SEARCH_FILTERS, isSearchActive } from './grammar/search-filters.ts';
import type { ChannelSearch, SearchFilters } from '#src/community/view/channel/search-types.ts';

/** Number of results shown at first and added with each step. */
export const SEARCH_PAGE = 100;

export interface OpenSearch {
  /** `undefined` while no search is open. */
  readonly search: ChannelSearch | undefined;
  readonly open: () => void;
  readonly close: () => void;
  readonly change: (filters: SearchFilters) => void;
  readonly showMore: () => void;
  /** Remembers the opened result, for when the user comes back. */
  readonly follow: (messageId: string) => void;
}

/** The search of the open channel; `undefined` if none is open. */
export function useOpenSearch(): OpenSearch | undefined {
  const visit = useLocation().key;
  const state = useChannelTools();
  if (!state) return undefined;
  const [tools, setTools] = state;
  const search = tools.search?.visit === visit ? tools.search : undefined;
  const set = (next: ChannelSearch | undefined) => setTools((now) => ({ ...now, search: next }));
  const change = (filters: SearchFilters) =>
    set({ visit, filters, isActive: isSearchActive(filters), limit: SEARCH_PAGE });
  return {
    search,
    change,
    open: () => change(EMPTY_SEARCH_FILTERS),
    close: () => set(undefined),
    showMore: () => search && set({ ...search, limit: Math.min(search.limit + SEARCH_PAGE, SEARCH_READ_LIMIT) }),
    follow: (followed) => search && set({ ...search, followed }),
  };
}
