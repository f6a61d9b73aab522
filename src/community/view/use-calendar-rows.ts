import { skipToken, useQuery } from '@tanstack/react-query';
import type { ChannelId, CommunityId } from '#src/core/contracts/ids.ts';
import { NO_RETRY_QUERY_OPTIONS } from '#src/core/query-options.ts';
import { shareRowsByRumorId } from '#src/chat/timeline/fold/share-rows.ts';
import type { Community } from '#src/community/protocol/types.ts';
import { queryChannelCalendar } from '#src/community/sync/store/channel-queries.ts';
import type { Rows } from './reading/loaded-rows.ts';
import { revisionOf } from './revision-of.ts';
import type { OldKeyRules } from './rules-of-channel.ts';
import { useOldKeyRules } from './use-channel-rules.ts';
import { useRereading } from './use-nearby-rows.ts';

const calendarRowsKey = (channelId: ChannelId | null, ...sort: unknown[]) =>
  ['tavrine-calendar-rows', channelId, ...sort] as const;

const MANY = 100;
const NONE: Rows = [];

/** All events of a channel with their responses and deletions, including those older than the loaded messages. */
export function useCalendarRows(
  community: Community | undefined,
  channelIdHex: ChannelId | undefined,
): Rows | undefined {
  const newest = useEventRows(community?.idHex, channelIdHex);
  const { counts } = useOldKeyRules(community, [newest ?? NONE]);
  // If many events don't count, older ones may.
  const isCrowded = newest !== undefined && newest.filter((row) => !counts(row)).length >= MANY;
  const counted = useEventRows(isCrowded ? community?.idHex : undefined, channelIdHex, counts);
  useRereading(channelIdHex, calendarRowsKey);
  return isCrowded ? (counted ?? newest) : newest;
}

function useEventRows(
  communityIdHex: CommunityId | undefined,
  channelIdHex: ChannelId | undefined,
  counts?: OldKeyRules['counts'],
): Rows | undefined {
  const { data } = useQuery({
    ...NO_RETRY_QUERY_OPTIONS,
    queryKey: calendarRowsKey(channelIdHex ?? null, counts ? revisionOf(counts) : 'all'),
    queryFn:
      communityIdHex && channelIdHex
        ? ({ signal }): Promise<Rows> => queryChannelCalendar(communityIdHex, channelIdHex, { counts, signal })
        : skipToken,
    placeholderData: (rows, last) => (last?.queryKey[1] === channelIdHex ? rows : undefined),
    staleTime: Number.POSITIVE_INFINITY,
    structuralSharing: shareRowsByRumorId,
  });
  return data;
}
