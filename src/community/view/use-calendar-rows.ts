import { skipToken, useQuery } from '@tanstack/react-query';
import type { ChannelId, CommunityId } from '#src/core/contracts/ids.ts';
import { NO_RETRY_QUERY_OPTIONS } from '#src/core/query-options.ts';
import { shareRowsByRumorId } from '#src/chat/timeline/fold/share-rows.ts';
import { queryChannelCalendar } from '#src/community/sync/store/channel-queries.ts';
import type { Rows } from './reading/loaded-rows.ts';
import { useRereading } from './use-nearby-rows.ts';

const calendarRowsKey = (channelId: ChannelId | null) => ['tavrine-calendar-rows', channelId] as const;

/** All events of a channel with their responses and deletions, including those older than the loaded messages. */
export function useCalendarRows(
  communityIdHex: CommunityId | undefined,
  channelIdHex: ChannelId | undefined,
): Rows | undefined {
  const { data } = useQuery({
    ...NO_RETRY_QUERY_OPTIONS,
    queryKey: calendarRowsKey(channelIdHex ?? null),
    queryFn:
      communityIdHex && channelIdHex
        ? ({ signal }): Promise<Rows> => queryChannelCalendar(communityIdHex, channelIdHex, { signal })
        : skipToken,
    staleTime: Number.POSITIVE_INFINITY,
    structuralSharing: shareRowsByRumorId,
  });
  useRereading(channelIdHex, calendarRowsKey);
  return data;
}
