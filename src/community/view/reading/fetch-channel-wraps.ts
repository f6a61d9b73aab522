// Fetches a part of a channel's history from relays and stores it on the device, from where the screen reads it.
import type { Community, CommunityChannel } from '#src/community/protocol/types.ts';
import { type HistoryPages, pageChannelHistory } from '#src/community/sync/history/page-channel-history.ts';
import { channelQueryRelays } from '#src/community/sync/history/channel-sources.ts';
import type { HistoryPool } from '#src/community/sync/history/types.ts';
import { WrapIntake } from '#src/community/sync/history/wrap-intake.ts';

export interface ChannelSource {
  readonly pool: HistoryPool;
  readonly community: Community;
  readonly channel: CommunityChannel;
}

interface WrapRange {
  /** In unix seconds, both inclusive. */
  readonly since?: number;
  readonly until?: number;
  readonly maxPages: number;
  /** The number of new messages after which to stop. */
  readonly want?: number;
  readonly signal: AbortSignal;
}

export interface FetchedWraps extends HistoryPages {
  /** Whether everything received has been stored. */
  readonly isStored: boolean;
}

export async function fetchChannelWraps(
  { channel, community, pool }: ChannelSource,
  { maxPages, signal, since, until, want = Infinity }: WrapRange,
): Promise<FetchedWraps> {
  const intake = new WrapIntake({ community, channel, signal, inBackground: false });
  let newMessages = 0;
  const pages = await pageChannelHistory(pool, channelQueryRelays(community), channel, signal, {
    since,
    until,
    maxPages,
    emptyOk: true,
    more: () => newMessages < want,
    onPage: async (wraps) => {
      newMessages += await intake.take(wraps, { countNew: want < Infinity });
    },
  });
  return { ...pages, isStored: !intake.storeFailed };
}
