'use no memo';

import { skipToken, useQuery, useQueryClient } from '@tanstack/react-query';
import { useEffect, useEffectEvent, useMemo, useSyncExternalStore } from 'react';
import { useCurrentUser } from '#src/accounts/login/current-user.ts';
import type { ChannelId, CommunityId, EventId, Pubkey } from '#src/core/contracts/ids.ts';
import {
  channelCursorScope,
  channelHistoryScope,
  channelScope,
  channelSyncTopic,
} from '#src/core/names/wire-scopes.ts';
import { useNostr } from '#src/core/relay/nostr-provider.tsx';
import { useWireScopes } from '#src/shell/gestures/use-wire-scopes.ts';
import { shareRowsByRumorId } from '#src/chat/timeline/fold/share-rows.ts';
import type { Community, CommunityChannel } from '#src/community/protocol/types.ts';
import { NO_RETRY_QUERY_OPTIONS } from '#src/core/query-options.ts';
import { setChannelSyncContext } from '#src/community/sync/history/channel-contexts.ts';
import { isWholeSince } from '#src/community/sync/history/scope-cursor.ts';
import { loadScopeCursor } from '#src/community/sync/history/scope-cursor-store.ts';
import { useAwaitedHistories } from '#src/community/sync/history/use-awaited-histories.ts';
import { subscribeOutbox, unsentOutboxRows } from '#src/community/sync/outbox/channel-outbox.ts';
import { channelQueryKey, type ChannelRow, mergeChannelRows } from '#src/community/sync/send/channel-rows.ts';
import { loadWholeMessages } from '#src/community/sync/store/channel-queries.ts';
import { prewarmTimelineSnapshot } from '#src/community/sync/store/local/timeline-snapshots.ts';
import { useSyncTopic } from '../use-sync-topic.ts';
import type { ChannelPager, ChannelPaging } from './channel-pager.ts';
import { ChannelReader } from './channel-reader.ts';
import type { Rows } from './loaded-rows.ts';

/** Stored messages that the page's address refers to, with their threads. */
const channelFocusKey = (communityId: CommunityId | null, channelId: ChannelId | null, ids: readonly string[]) =>
  ['tavrine', 'channel-focus', communityId, channelId, ids.join()] as const;

/** Messages that have to be loaded, however old they are. */
export interface ChannelFocus {
  readonly threadRoot?: EventId;
  readonly messageId?: EventId;
  /** Messages that are shown in other channels, with their threads. */
  readonly shownElsewhere?: readonly EventId[];
}

export interface ChannelRows {
  /** The channel's loaded rows, in order. */
  readonly rows: Rows;
  readonly isLoading: boolean;
  /** Whether replies in the requested threads may still be missing. */
  readonly isThreadLoading: boolean;
  readonly paging: ChannelPaging;
  readonly pager: ChannelPager | undefined;
}

const NO_ROWS: Rows = [];
const NO_IDS: readonly EventId[] = [];
const NO_CHANNELS: readonly ChannelId[] = [];
const NO_PAGING: ChannelPaging = { hasMore: false, isLoadingOlder: false, hasNewer: false, isLoadingNewer: false };

/** Loads a channel's rows into the query cache and keeps them up to date while mounted. */
export function useChannelRows(
  community: Community | undefined,
  channel: CommunityChannel | undefined,
  channelIdHex: ChannelId | undefined,
  focus: ChannelFocus = {},
): ChannelRows {
  const viewer = useCurrentUser().user?.pubkey;
  const reader = useChannelReader(community, channel, channelIdHex, viewer);
  const { data, isPending } = useQuery<Rows>({
    ...NO_RETRY_QUERY_OPTIONS,
    queryKey: channelQueryKey(channelIdHex ?? null),
    queryFn: reader ? () => reader.newest.read() : skipToken,
    // Changes aren't tracked while the channel is closed.
    staleTime: 0,
    structuralSharing: shareRowsByRumorId,
  });
  const unsent = useSyncExternalStore(subscribeOutbox, () =>
    viewer && channelIdHex ? unsentOutboxRows(viewer, channelIdHex) : NO_ROWS,
  );
  const focused = useFocusRows(community, channelIdHex, focus);
  const rows = useMemo(() => withRows(data ?? NO_ROWS, [...unsent, ...focused.rows]), [data, unsent, focused.rows]);
  useEffect(() => reader?.noteShown(rows), [reader, rows]);
  useEffect(() => reader?.setFocus(focused.ids), [reader, focused.ids]);
  // Editing or deleting a message requires it to be in the cache.
  const hasData = data !== undefined;
  useEffect(() => {
    if (hasData && focused.rows.length > 0) reader?.loaded.add(focused.rows);
  }, [reader, hasData, focused.rows]);

  const subscribePaging = useMemo(
    () => (listener: () => void) => reader?.pager.subscribe(listener) ?? (() => {}),
    [reader],
  );
  const paging = useSyncExternalStore(subscribePaging, () => reader?.pager.paging() ?? NO_PAGING);
  const isRevealing = useReveal(reader?.pager, paging, rows, focus);
  const isMissing = focused.isPending && !focused.ids.every((id) => rows.some(({ rumorId }) => rumorId === id));
  return {
    rows,
    isLoading: channelIdHex !== undefined && (isPending || isMissing || isRevealing),
    isThreadLoading: focused.isPending || !focused.isWhole,
    paging,
    pager: reader?.pager,
  };
}

function useChannelReader(
  community: Community | undefined,
  channel: CommunityChannel | undefined,
  channelIdHex: ChannelId | undefined,
  viewer: Pubkey | undefined,
): ChannelReader | undefined {
  const { nostr: pool } = useNostr();
  const queryClient = useQueryClient();
  const communityIdHex = community?.idHex;
  const reader = useMemo(
    () =>
      communityIdHex && channelIdHex ? new ChannelReader(queryClient, viewer, communityIdHex, channelIdHex) : undefined,
    [queryClient, viewer, communityIdHex, channelIdHex],
  );
  useEffect(() => {
    if (!reader || !community || !channel) return undefined;
    reader.setSource({ pool, community, channel });
    return setChannelSyncContext(channel.idHex, { nostr: pool, community, channel });
  }, [reader, pool, community, channel]);
  useSyncTopic(channel && channelSyncTopic(channel.idHex));
  useEffect(() => reader?.open(), [reader]);
  useEffect(() => {
    if (!viewer || !channelIdHex) return;
    void prewarmTimelineSnapshot(queryClient, viewer, channelIdHex, channelQueryKey(channelIdHex));
  }, [queryClient, viewer, channelIdHex]);
  return reader;
}

interface FocusRows {
  readonly rows: Rows;
  /** Whether the threads are complete. */
  readonly isWhole: boolean;
}

const NO_FOCUS: FocusRows = { rows: NO_ROWS, isWhole: true };

/**
 * Loads the requested messages and threads, which can be far older than the loaded rows. Fetches missing parts from the
 * relays.
 */
function useFocusRows(
  community: Community | undefined,
  channelIdHex: ChannelId | undefined,
  { messageId, shownElsewhere = NO_IDS, threadRoot }: ChannelFocus,
) {
  const ids = useMemo(
    () => [...new Set([threadRoot, messageId, ...shownElsewhere])].filter((id) => id !== undefined),
    [threadRoot, messageId, shownElsewhere],
  );
  const queryClient = useQueryClient();
  const queryKey = channelFocusKey(community?.idHex ?? null, channelIdHex ?? null, ids);
  const { data = NO_FOCUS, isPending } = useQuery<FocusRows>({
    ...NO_RETRY_QUERY_OPTIONS,
    queryKey,
    queryFn:
      community && channelIdHex && ids.length > 0
        ? async ({ signal }) => {
            // Read before the rows, so that anything arriving in between is read again.
            const cursor = await loadScopeCursor(channelIdHex);
            const stored = await loadWholeMessages(community.idHex, channelIdHex, ids, { signal });
            const rows = mergeChannelRows<ChannelRow>(stored, []);
            const roots = [threadRoot, ...shownElsewhere].filter((id) => id !== undefined);
            const dateOf = (id: EventId) => rows.find(({ rumorId }) => rumorId === id)?.createdAt ?? 0;
            const isThere = (id: EventId) => cursor !== undefined && isWholeSince(cursor, dateOf(id));
            return { rows, isWhole: roots.every(isThere) };
          }
        : skipToken,
    staleTime: Number.POSITIVE_INFINITY,
  });
  const { isWhole, rows } = data;
  useAwaitedHistories(channelIdHex && !isWhole ? [channelIdHex] : NO_CHANNELS);
  const isFound = ids.every((id) => rows.some(({ rumorId }) => rumorId === id));
  useWireScopes((scopes) => {
    if (!channelIdHex || isPending || (isWhole && isFound)) return;
    const ofChannel = [channelScope, channelHistoryScope, channelCursorScope].map((scopeOf) => scopeOf(channelIdHex));
    if (ofChannel.some((scope) => scopes.has(scope))) void queryClient.invalidateQueries({ queryKey });
  });
  return { ids, rows, isWhole, isPending: isPending && ids.length > 0 };
}

/** Scrolls to the message in the page's address. Returns whether it isn't shown yet. */
function useReveal(
  pager: ChannelPager | undefined,
  { revealedId, span }: ChannelPaging,
  rows: Rows,
  { messageId, threadRoot }: ChannelFocus,
): boolean {
  const message = messageId === threadRoot ? undefined : rows.find(({ rumorId }) => rumorId === messageId);
  const isFound = message !== undefined && span !== undefined;
  const reveal = useEffectEvent(() => message && void pager?.reveal(message));
  // Only once, as the user may return to the newest messages while the address stays the same.
  useEffect(() => {
    if (isFound) reveal();
  }, [pager, messageId, isFound]);
  // Until then, the message would be shown without those around it.
  return message !== undefined && pager !== undefined && revealedId !== messageId;
}

function withRows(rows: Rows, added: Rows): Rows {
  const shown = new Set(added.length > 0 ? rows.map(({ rumorId }) => rumorId) : []);
  const missing = added.filter(({ rumorId }) => !shown.has(rumorId));
  return missing.length > 0 ? mergeChannelRows(missing, rows) : rows;
}
