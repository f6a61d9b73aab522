import { useState } from 'react';
import { useLocation } from '#src/shell/routes/router.tsx';

export interface RoomSearch {
  /** As typed; undefined when the search is closed. */
  readonly query: string | undefined;
  readonly change: (query: string) => void;
  readonly close: () => void;
}

/**
 * The search in a group. It belongs to the current history entry: opening a result leaves it, and Back returns to it.
 */
export function useRoomSearch(): RoomSearch {
  const visit = useLocation().key;
  const [search, setSearch] = useState<{ readonly visit: string; readonly query: string }>();
  return {
    query: search?.visit === visit ? search.query : undefined,
    change: (query) => setSearch({ visit, query }),
    close: () => setSearch(undefined),
  };
}
