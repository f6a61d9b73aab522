import { PinsButton } from '../pins/pins-toggle.tsx';
import { SearchTools } from '../search/search-tools.tsx';
import { useOpenSearch } from '../search/use-open-search.ts';

/** What the header of a channel has beside its menu. */
export function ChannelButtons() {
  const search = useOpenSearch();
  return (
    search && (
      <>
        <SearchTools {...search} />
        <PinsButton />
      </>
    )
  );
}
