import { useQuery } from '@tanstack/react-query';
import { useCurrentUser } from '#src/accounts/login/current-user.ts';
import { nowSeconds } from '#src/core/clock.ts';
import type { ChannelId } from '#src/core/contracts/ids.ts';
import { DAY } from '#src/core/time-format.ts';
import { NO_RETRY_QUERY_OPTIONS } from '#src/core/query-options.ts';
import type { TimelineMessage } from '#src/chat/timeline/fold/types.ts';
import type { CommunityChannel } from '#src/community/protocol/types.ts';
import { assembleChatRows } from '#src/community/sync/rows/assemble-chat-rows.ts';
import { queryChannelRange } from '#src/community/sync/store/channel-queries.ts';
import { useCommunityPage } from '#src/community/view/community-page.ts';
import { openedRumorToEvent } from '#src/community/view/transport/display-events.ts';
import { useChannelRules } from '#src/community/view/use-channel-rules.ts';
import { useCommunityMessageRules } from '#src/community/view/use-community-message-rules.ts';
import { useQuarantines } from '#src/community/view/use-quarantines.ts';
import { walkChannelRanges } from './walk-channel-ranges.ts';

export interface PulseMessages {
  readonly messages: readonly TimelineMessage[];
  /** The number of reactions by message id. A member counts once for each emoji. */
  readonly reactions: ReadonlyMap<string, number>;
  readonly isLoading: boolean;
  /** Whether some stored messages couldn't be read. */
  readonly isLimited: boolean;
}

const MINUTE_MS = 60_000;
const NO_MESSAGES: readonly TimelineMessage[] = [];
const NO_REACTIONS: ReadonlyMap<string, number> = new Map();

/** All stored messages of these channels since `start`, updated every minute. */
export function usePulseMessages(channels: readonly CommunityChannel[], start: number): PulseMessages {
  const { community, control } = useCommunityPage();
  const self = useCurrentUser().user?.pubkey;
  const rules = useCommunityMessageRules(community, false);
  const rulesOf = useChannelRules(community, channels);
  const quarantineOf = useQuarantines(community?.idHex);
  const ids = channels.map(({ idHex }) => idHex).sort();
  // Rounded to days. Otherwise the query would start empty every hour.
  const since = start - (start % DAY);
  const idHex = community?.idHex;
  const { data, isError, isPending } = useQuery({
    ...NO_RETRY_QUERY_OPTIONS,
    queryKey: ['pulse-messages', self ?? '', idHex ?? '', ids.join(), since],
    queryFn: ({ signal }) => {
      const query = (source: ChannelId, range: Parameters<typeof queryChannelRange>[2]) =>
        queryChannelRange(idHex!, source, range);
      return walkChannelRanges(ids, { since, until: nowSeconds() }, query, signal);
    },
    enabled: idHex !== undefined && self !== undefined && control !== undefined,
    refetchInterval: MINUTE_MS,
    structuralSharing: false,
  });
  const isReady = data !== undefined && rules.ready;
  const folded = isReady
    ? Array.from(data.rows, ([id, rows]) => ({
        ...assembleChatRows(rows, nowSeconds(), rules, { self, ...rulesOf(id) }),
        id,
      }))
    : undefined;
  return {
    messages:
      folded?.flatMap(({ id, messages, quarantined }) => {
        const spam = quarantineOf(id);
        return messages
          .filter(({ ms, rumorId }) => ms >= since * 1000 && !quarantined.has(rumorId) && !spam.has(rumorId))
          .map(openedRumorToEvent);
      }) ?? NO_MESSAGES,
    reactions: folded ? reactionCounts(folded) : NO_REACTIONS,
    isLoading: !isError && (isPending || !rules.ready),
    isLimited: isError || data?.isLimited === true,
  };
}

const reactionCounts = (folded: readonly Pick<ReturnType<typeof assembleChatRows>, 'reactions'>[]) =>
  new Map(
    folded.flatMap(({ reactions }) =>
      Array.from(reactions, ([id, groups]) => {
        const count = [...groups.values()].reduce((sum, { reactors }) => sum + reactors.size, 0);
        return [id, count] as const;
      }),
    ),
  );
