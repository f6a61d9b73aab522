'use no memo';

import { skipToken, useQuery, useQueryClient } from '@tanstack/react-query';
import { useMemo } from 'react';
import type { ChannelId, CommunityId } from '#src/core/contracts/ids.ts';
import { channelHistoryScope, channelScope } from '#src/core/names/wire-scopes.ts';
import { NO_RETRY_QUERY_OPTIONS } from '#src/core/query-options.ts';
import { useWireScopes } from '#src/shell/gestures/use-wire-scopes.ts';
import { shareRowsByRumorId } from '#src/chat/timeline/fold/share-rows.ts';
import { throttled } from '#src/community/sync/history/throttle.ts';
import { spamSpansAt } from '#src/community/sync/rows/spam/detect-chat-flood.ts';
import { queryChannelBefore } from '#src/community/sync/store/channel-queries.ts';
import type { ChannelSpan } from './reading/channel-pager.ts';
import type { Rows } from './reading/loaded-rows.ts';

const nearbyRowsKey = (channelId: ChannelId | null, ...span: (number | null)[]) =>
  ['tavrine-nearby-rows', channelId, ...span] as const;

const MAX_ROWS = 1_000;
const REFRESH_MS = 5_000;
const NONE: ReadonlySet<string> = new Set();

/**
 * Returns the device's messages from right before and after the shown part of a channel, as far as they are needed to
 * judge the messages there. `undefined` until they have been read.
 */
export function useNearbyRows(
  communityIdHex: CommunityId | undefined,
  channelIdHex: ChannelId | undefined,
  { from, to }: Partial<ChannelSpan> = {},
): Rows | undefined {
  const { data } = useQuery({
    ...NO_RETRY_QUERY_OPTIONS,
    queryKey: nearbyRowsKey(channelIdHex ?? null, from ?? null, to ?? null),
    queryFn:
      communityIdHex && channelIdHex && from !== undefined
        ? async ({ signal }): Promise<Rows> => {
            const read = (since: number, until: number) =>
              queryChannelBefore(communityIdHex, channelIdHex, { since, until, skip: NONE, limit: MAX_ROWS, signal });
            const rows = [...(await read(spamSpansAt(from * 1_000)[0]!.startMs / 1_000, from)).events];
            // The newest come first. If there are many, those right after the shown part may be missing, so shorter
            // spans follow.
            for (const { endMs } of to === undefined ? [] : spamSpansAt(to * 1_000)) {
              const { events, full } = await read(to!, endMs / 1_000 - 1);
              rows.push(...events);
              if (!full) break;
            }
            return rows;
          }
        : skipToken,
    placeholderData: (rows, last) => (last?.queryKey[1] === channelIdHex ? rows : undefined),
    staleTime: Number.POSITIVE_INFINITY,
    structuralSharing: shareRowsByRumorId,
  });
  useRereading(channelIdHex, nearbyRowsKey);
  return data;
}

/** Repeats a query when something has been stored in its channel. */
export function useRereading(
  channelIdHex: ChannelId | undefined,
  keyOf: (channelId: ChannelId) => readonly unknown[],
): void {
  const queryClient = useQueryClient();
  const refreshes = useMemo(
    () =>
      throttled(REFRESH_MS, () => {
        if (channelIdHex) void queryClient.invalidateQueries({ queryKey: keyOf(channelIdHex) });
      }),
    [queryClient, channelIdHex, keyOf],
  );
  useWireScopes((scopes) => {
    if (channelIdHex && [channelScope, channelHistoryScope].some((scopeOf) => scopes.has(scopeOf(channelIdHex)))) {
      refreshes.ring();
    }
  });
}
