import { Search } from 'lucide-react';
import { useEffect, useRef } from 'react';
import { nowMs } from '#src/core/clock.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { useIsDesktop } from '#src/shell/gestures/use-media-query.ts';
import { ChatHeaderIconButton } from '#src/chat/timeline/panels/header/chat-header-icon-button.tsx';
import { ChatSearchBar } from '#src/chat/timeline/panels/header/chat-search-bar.tsx';
import { watchMessageTexts } from '#src/community/sync/store/message-texts.ts';
import { useCommunityPage } from '#src/community/view/community-page.ts';
import { goToResults } from '#src/community/view/feed/go-to-results.ts';
import { applyQueryTokens } from './grammar/search-tokens.ts';
import { SearchFiltersPopover } from './search-filters-popover.tsx';
import { SearchTokenSuggestions } from './search-token-suggestions.tsx';
import type { OpenSearch } from './use-open-search.ts';

const MESSAGES = messageDescriptorMap({
  search: { id: 'tavrinePage.header.searchMessages', defaultMessage: 'Search messages' },
  placeholder: { id: 'tavrinePage.search.placeholder', defaultMessage: 'Search all channels…' },
  close: { id: 'chatSearchBar.close', defaultMessage: 'Close search' },
});

/** The search button in a channel's header, and the search bar that covers the header. */
export function SearchTools({ change, close, open, search }: OpenSearch) {
  const { formatMessage } = useAppIntl();
  const isDesktop = useIsDesktop();
  const input = useRef<HTMLInputElement>(null);
  const communityId = useCommunityPage().community?.idHex;
  const isOpen = search !== undefined;
  // Loads the index while the user types the first letters.
  useEffect(
    () => (isOpen && communityId ? watchMessageTexts(communityId, () => {}) : undefined),
    [communityId, isOpen],
  );
  return (
    <>
      {isDesktop && <ChatHeaderIconButton icon={Search} label={formatMessage(MESSAGES.search)} onClick={open} />}
      {search && (
        <ChatSearchBar
          query={search.filters.query}
          onChange={(query) => change(applyQueryTokens({ ...search.filters, query }, nowMs()))}
          onKeyDown={goToResults}
          label={formatMessage(MESSAGES.search)}
          placeholder={formatMessage(MESSAGES.placeholder)}
          closeLabel={formatMessage(MESSAGES.close)}
          onClose={close}
          filters={<SearchFiltersPopover filters={search.filters} onChange={change} />}
          inputRef={input}
          suggestions={<SearchTokenSuggestions inputRef={input} filters={search.filters} onChange={change} />}
        />
      )}
    </>
  );
}
