import { keepPreviousData, skipToken, useQuery, useQueryClient } from '@tanstack/react-query';
import { useState } from 'react';
import type { ChannelId, Pubkey } from '#src/core/contracts/ids.ts';
import { channelCursorScope } from '#src/core/names/wire-scopes.ts';
import { useWireScopes } from '#src/shell/gestures/use-wire-scopes.ts';
import { useDebouncedValue } from '#src/chat/composer/complete/use-debounced-value.ts';
import type { TimelineMessage } from '#src/chat/timeline/fold/types.ts';
import {
  hashtagAliasGroup,
  readHashtagAliases,
  type HashtagAliases,
} from '#src/community/admin/metadata/hashtag-aliases.ts';
import { NO_RETRY_QUERY_OPTIONS } from '#src/core/query-options.ts';
import { loadScopeCursor } from '#src/community/sync/history/scope-cursor-store.ts';
import { useAwaitedHistories } from '#src/community/sync/history/use-awaited-histories.ts';
import {
  type FoundRows,
  loadFound,
  SEARCH_READ_LIMIT,
  searchChannelMessages,
  searchMembersFirst,
} from '#src/community/sync/store/message-search.ts';
import { useCommunityPage } from '#src/community/view/community-page.ts';
import { revisionOf } from '#src/community/view/revision-of.ts';
import { DisplayEvents } from '#src/community/view/transport/display-events.ts';
import { useGuestbookRules } from '#src/community/view/use-channel-rules.ts';
import { useMessageTexts } from '#src/community/view/use-message-texts.ts';
import { useStandingMessages } from '#src/community/view/use-standing-messages.ts';
import { isSearchActive, searchDateRange } from './grammar/search-filters.ts';
import { searchFreeText } from './grammar/search-tokens.ts';
import type { SearchFilters } from '#src/community/view/channel/search-types.ts';
import { isDownloading } from './is-downloading.ts';
import { SEARCH_PAGE } from './use-open-search.ts';

/** Identifies search results from the messages on this device. */
const channelSearchKey = (communityId: string | null, ...search: unknown[]) =>
  ['tavrine', 'search', communityId, ...search] as const;
/** Identifies whether the device has the complete history of these channels. */
const searchCoverageKey = (channelIds: readonly string[]) => ['tavrine', 'search-coverage', channelIds.join()] as const;

const COVERAGE_FRESH_MS = 15_000;
const HASHTAG = /^#[\p{L}\p{N}_-]+$/u;

interface Found extends FoundRows {
  readonly hasMore: boolean;
}

export interface ChannelSearchResult {
  /** Newest first. */
  readonly messages: readonly TimelineMessage[];
  readonly isLoading: boolean;
  /** Whether some channel has older messages that this device hasn't fetched yet. */
  readonly isHistoryIncomplete: boolean;
  readonly hasMore: boolean;
  readonly isLoadingMore: boolean;
}

/** The community's `limit` newest messages on this device that match the filters. */
export function useChannelSearch(filters: SearchFilters, limit: number): ChannelSearchResult {
  const { channels, community, control } = useCommunityPage();
  const standing = useStandingMessages(community, channels);
  const [displayEvents] = useState(() => new DisplayEvents());

  const text = useDebouncedValue(searchFreeText(filters.query));
  const terms = termsOf(text, readHashtagAliases(control?.metadata));
  const { authors, media } = filters;
  const channelIds = (
    filters.channelIds.length > 0 ? filters.channelIds : channels.map(({ idHex }) => idHex)
  ).toSorted();
  const { since, until } = searchDateRange(filters);
  const { given } = useGuestbookRules(community);
  const isActive = isSearchActive({ ...filters, query: text }) && channelIds.length > 0;

  const communityId = community?.idHex;
  const texts = useMessageTexts(communityId, channelIds);
  const { data, isFetching, isPlaceholderData } = useQuery({
    ...NO_RETRY_QUERY_OPTIONS,
    queryKey: channelSearchKey(
      communityId ?? null,
      channelIds.join(),
      authors.toSorted().join(),
      media,
      since,
      until,
      terms.join('|'),
      limit,
      texts?.revision,
      given ? revisionOf(given) : 0,
    ),
    queryFn:
      isActive && community && communityId && texts
        ? async ({ signal }): Promise<Found> => {
            const found = await searchMembersFirst(community, async (isBy) => {
              const isWanted = (author: Pubkey) => isBy(author) && (authors.length === 0 || authors.includes(author));
              const search = { isBy: isWanted, media, since, until, limit, signal };
              const answers = await Promise.all(
                terms.map((query) => searchChannelMessages(communityId, channelIds, { ...search, query })),
              );
              const byId = new Map(answers.flat().map((row) => [row.rumorId, row]));
              return {
                newest: [...byId.values()].sort((a, b) => b.ms - a.ms).slice(0, limit),
                hasMore: byId.size > limit || answers.some(({ length }) => length >= limit),
              };
            });
            const newest = found.flatMap((part) => part.newest);
            return {
              ...(await loadFound(community, newest, { signal })),
              hasMore: limit < SEARCH_READ_LIMIT && found.some(({ hasMore }) => hasMore),
            };
          }
        : skipToken,
    staleTime: Number.POSITIVE_INFINITY,
    placeholderData: keepPreviousData,
    structuralSharing: false,
  });

  const messages = displayEvents.of(isActive && data ? standing.among(data) : []);
  const isWaiting = isActive && (isFetching || !texts?.isComplete || !standing.isReady);
  return {
    messages,
    isLoading: isWaiting && messages.length === 0,
    isHistoryIncomplete: useIsHistoryIncomplete(isActive ? channelIds : []),
    hasMore: data?.hasMore === true && !isPlaceholderData,
    isLoadingMore: limit > SEARCH_PAGE && isPlaceholderData && isFetching && messages.length > 0,
  };
}

/** A hashtag also matches those that the community treats as equivalent. */
const termsOf = (text: string, aliases: HashtagAliases): readonly string[] =>
  HASHTAG.test(text) ? hashtagAliasGroup(text, aliases).map((tag) => `#${tag}`) : [text];

function useIsHistoryIncomplete(channelIds: readonly ChannelId[]): boolean {
  useAwaitedHistories(channelIds);
  const queryClient = useQueryClient();
  const queryKey = searchCoverageKey(channelIds);
  useWireScopes((scopes) => {
    if (channelIds.some((id) => scopes.has(channelCursorScope(id)))) void queryClient.invalidateQueries({ queryKey });
  });
  const { data = false } = useQuery({
    ...NO_RETRY_QUERY_OPTIONS,
    queryKey,
    queryFn: async () => {
      const cursors = await Promise.all(channelIds.map((id) => loadScopeCursor(id)));
      return cursors.some(isDownloading);
    },
    enabled: channelIds.length > 0,
    staleTime: COVERAGE_FRESH_MS,
  });
  return data;
}
