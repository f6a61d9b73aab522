import { SearchX } from 'lucide-react';
import { useEffect, useRef } from 'react';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { Button } from '#src/shell/ui/inputs/button.tsx';
import { EmptyState } from '#src/shell/ui/status/empty-state.tsx';
import { ScrollArea } from '#src/shell/ui/panes/scroll-area.tsx';
import { Spinner } from '#src/shell/ui/status/spinner.tsx';
import { EVENT_ID } from '#src/chat/timeline/dom-attributes.ts';
import { useMessagesToShow } from '#src/chat/timeline/list/hidden/use-messages-to-show.ts';
import { FeedList } from '#src/community/view/feed/feed-list.tsx';
import { JUMP_BUTTON } from '#src/community/view/feed/jump-attribute.ts';
import { planFeedRows } from '#src/community/view/feed/plan-feed-rows.ts';
import { searchFreeText } from './grammar/search-tokens.ts';
import type { ChannelSearch } from '#src/community/view/channel/search-types.ts';
import { useShownMessages } from '#src/community/view/shown-messages.ts';
import { SearchChips } from './search-chips.tsx';
import { useChannelSearch } from './use-channel-search.ts';
import { type OpenSearch, useOpenSearch } from './use-open-search.ts';

const MESSAGES = messageDescriptorMap({
  results: { id: 'search.resultCount', defaultMessage: '{count, plural, one {# result} other {# results}}' },
  none: { id: 'search.noResults', defaultMessage: 'No messages found' },
  incomplete: {
    id: 'search.historyIncomplete',
    defaultMessage: 'Older messages are still downloading, so some may not show up yet.',
  },
  showMore: { id: 'search.showMore', defaultMessage: 'Show more results' },
});

/** The search results, which replace the conversation. */
export function FoundMessages() {
  const place = useOpenSearch();
  return place?.search && <Results {...place} search={place.search} />;
}

function Results({ change, follow, search, showMore }: OpenSearch & { readonly search: ChannelSearch }) {
  const { formatMessage } = useAppIntl();
  const { filters, followed, limit } = search;
  const { hasMore, isHistoryIncomplete, isLoading, isLoadingMore, ...found } = useChannelSearch(filters, limit);
  const messages = useMessagesToShow(found.messages);
  useShownMessages(messages);
  const list = useRef<HTMLElement>(null);
  const hasFollowed = messages.some(({ id }) => id === followed);
  // Scrolls to the result that the user had opened before coming back.
  useEffect(() => {
    if (!hasFollowed) return;
    const row = list.current?.querySelector(`[${EVENT_ID}="${followed}"]`);
    row?.scrollIntoView({ block: 'center' });
    row?.parentElement?.querySelector<HTMLElement>(`[${JUMP_BUTTON}]`)?.focus({ preventScroll: true });
  }, [followed, hasFollowed]);
  return (
    <ScrollArea
      ref={list}
      aria-label={formatMessage(MESSAGES.results, { count: messages.length })}
      className="flex min-h-0 flex-1 flex-col py-3"
    >
      <SearchChips filters={filters} onChange={change} />
      {isHistoryIncomplete && (
        <p role="status" className="flex items-center gap-2 px-4 pb-2 text-sm text-muted-foreground swipes:px-3">
          <Spinner className="size-4" />
          {formatMessage(MESSAGES.incomplete)}
        </p>
      )}
      {messages.length === 0 && (
        <EmptyState icon={isLoading ? <Spinner /> : <SearchX />}>
          {!isLoading && formatMessage(MESSAGES.none)}
        </EmptyState>
      )}
      {messages.length > 0 && (
        <p role="status" className="caps px-4 swipes:px-3">
          {formatMessage(MESSAGES.results, { count: messages.length })}
        </p>
      )}
      <FeedList
        rows={planFeedRows(messages)}
        highlight={searchFreeText(filters.query)}
        onFollow={({ id }) => follow(id)}
      />
      {(hasMore || isLoadingMore) && (
        <Button busy={isLoadingMore} onClick={showMore} className="mt-4 flex-none self-center">
          {formatMessage(MESSAGES.showMore)}
        </Button>
      )}
    </ScrollArea>
  );
}
