import { keepPreviousData, skipToken, useQuery, useQueryClient } from '@tanstack/react-query';
import { useContext, useState, useSyncExternalStore } from 'react';
import type { ChannelId, CommunityId } from '#src/core/contracts/ids.ts';
import { channelSearchKey, searchCoverageKey } from '#src/core/names/query-keys.ts';
import { channelCursorScope, channelHistoryScope, channelScope } from '#src/core/names/wire-scopes.ts';
import { MuteListContext } from '#src/core/profiles/mute-list-context.ts';
import { useWireScopes } from '#src/shell/gestures/use-wire-scopes.ts';
import { useDebouncedValue } from '#src/chat/composer/complete/use-debounced-value.ts';
import type { TimelineMessage } from '#src/chat/timeline/fold/types.ts';
import {
  hashtagAliasGroup,
  readHashtagAliases,
  type HashtagAliases,
} from '#src/community/admin/metadata/hashtag-aliases.ts';
import { isMessageSuppressed } from '#src/community/protocol/rules/channel-rules.ts';
import { NO_RETRY_QUERY_OPTIONS } from '#src/community/sync/channels/query-options.ts';
import { loadScopeCursor } from '#src/community/sync/history/scope-cursor-store.ts';
import { filterRetiredEpochRows } from '#src/community/sync/opening/filter-retired-epoch-rows.ts';
import { assembleChatRows } from '#src/community/sync/rows/assemble-chat-rows.ts';
import { loadChannelMessagesById } from '#src/community/sync/store/channel-queries.ts';
import type { ChannelRumor } from '#src/community/sync/store/community-store.ts';
import { SEARCH_READ_LIMIT, searchChannelMessages } from '#src/community/sync/store/message-search.ts';
import { messageTextsOf, watchMessageTexts } from '#src/community/sync/store/message-texts.ts';
import { useCommunityPage } from '#src/community/sync/view/community-page.ts';
import { DisplayEvents } from '#src/community/sync/view/transport/display-events.ts';
import { useChannelRules } from '#src/community/sync/view/use-channel-rules.ts';
import { useCommunityMessageRules } from '#src/community/sync/view/use-community-message-rules.ts';
import { useQuarantines } from '#src/community/sync/view/use-quarantines.ts';
import { isSearchActive, searchDateRange } from './grammar/search-filters.ts';
import { searchFreeText } from './grammar/search-tokens.ts';
import type { SearchFilters } from './grammar/types.ts';
import { SEARCH_PAGE } from './use-open-search.ts';

const COVERAGE_FRESH_MS = 15_000;
const HASHTAG = /^#[\p{L}\p{N}_-]+$/u;

interface Found {
  /** The messages with what their authors and the staff have done to them, by channel. */
  readonly rows: ReadonlyMap<ChannelId, readonly ChannelRumor[]>;
  readonly hasMore: boolean;
}

export interface ChannelSearchResult {
  /** Newest first. */
  readonly messages: readonly TimelineMessage[];
  readonly isLoading: boolean;
  /** Some channel has older messages that this device has not fetched yet. */
  readonly isHistoryIncomplete: boolean;
  readonly hasMore: boolean;
  readonly isLoadingMore: boolean;
}

/** The `limit` newest messages of the community that fit, from what this device has. */
export function useChannelSearch(filters: SearchFilters, limit: number): ChannelSearchResult {
  const { channels, community, control } = useCommunityPage();
  const { mutedPubkeys } = useContext(MuteListContext);
  const rules = useCommunityMessageRules(community);
  const rulesOf = useChannelRules(community, channels, true);
  const quarantineOf = useQuarantines(community?.idHex);
  const [displayEvents] = useState(() => new DisplayEvents());

  const text = useDebouncedValue(searchFreeText(filters.query));
  const terms = termsOf(text, readHashtagAliases(control?.metadata));
  const { authors, media } = filters;
  const channelIds = (
    filters.channelIds.length > 0 ? filters.channelIds : channels.map(({ idHex }) => idHex)
  ).toSorted();
  const { since, until } = searchDateRange(filters);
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
    ),
    queryFn:
      isActive && communityId && texts
        ? async ({ signal }): Promise<Found> => {
            const search = { ...(authors.length > 0 && { authors }), media, since, until, limit, signal };
            const answers = await Promise.all(
              terms.map((query) => searchChannelMessages(communityId, channelIds, { ...search, query })),
            );
            const byId = new Map(answers.flat().map((row) => [row.rumorId, row]));
            const newest = [...byId.values()].sort((a, b) => b.ms - a.ms).slice(0, limit);
            return {
              rows: await withCorrections(communityId, newest, signal),
              hasMore:
                limit < SEARCH_READ_LIMIT && (byId.size > limit || answers.some(({ length }) => length >= limit)),
            };
          }
        : skipToken,
    staleTime: Number.POSITIVE_INFINITY,
    placeholderData: keepPreviousData,
    structuralSharing: false,
  });

  const messages = [...(isActive && data && rules.ready ? data.rows : [])].flatMap(([id, rows]) => {
    const channel = channels.find(({ idHex }) => idHex === id);
    const live = channel ? filterRetiredEpochRows(rows, channel) : rows;
    const hidden = quarantineOf(id);
    return assembleChatRows(live, rules).messages.filter(
      (row) => !mutedPubkeys.has(row.author) && !hidden.has(row.rumorId) && !isMessageSuppressed(rulesOf(id), row),
    );
  });
  const isWaiting = isActive && (isFetching || !texts?.isComplete || !rules.ready);
  return {
    messages: displayEvents.of(messages.sort((a, b) => b.ms - a.ms)),
    isLoading: isWaiting && messages.length === 0,
    isHistoryIncomplete: useIsHistoryIncomplete(isActive ? channelIds : []),
    hasMore: data?.hasMore === true && !isPlaceholderData,
    isLoadingMore: limit > SEARCH_PAGE && isPlaceholderData && isFetching && messages.length > 0,
  };
}

/** A hashtag stands for all that the community takes for the same. */
const termsOf = (text: string, aliases: HashtagAliases): readonly string[] =>
  HASHTAG.test(text) ? hashtagAliasGroup(text, aliases).map((tag) => `#${tag}`) : [text];

async function withCorrections(
  communityId: CommunityId,
  found: readonly ChannelRumor[],
  signal: AbortSignal,
): Promise<Found['rows']> {
  const channelIds = [...new Set(found.map(({ channelIdHex }) => channelIdHex))];
  const read = async (id: ChannelId) => {
    const ids = found.flatMap(({ channelIdHex, rumorId }) => (channelIdHex === id ? [rumorId] : []));
    return [id, await loadChannelMessagesById(communityId, id, ids, { signal })] as const;
  };
  return new Map(await Promise.all(channelIds.map(read)));
}

/** Has the words of the community at hand while somebody searches. */
function useMessageTexts(communityId: CommunityId | undefined, channelIds: readonly ChannelId[]) {
  useWireScopes((scopes) => {
    const hasNew = channelIds.some((id) => scopes.has(channelScope(id)) || scopes.has(channelHistoryScope(id)));
    if (!hasNew || !communityId) return;
    void messageTextsOf(communityId)
      ?.update()
      .catch(() => {}); // The next news is another try.
  });
  return useSyncExternalStore(
    (listener) => (communityId ? watchMessageTexts(communityId, listener) : () => {}),
    () => communityId && messageTextsOf(communityId)?.state,
  );
}

function useIsHistoryIncomplete(channelIds: readonly ChannelId[]): boolean {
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
      return cursors.some((cursor) => !cursor?.exhausted || cursor.bridge !== undefined);
    },
    enabled: channelIds.length > 0,
    staleTime: COVERAGE_FRESH_MS,
  });
  return data;
}
