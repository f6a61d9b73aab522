// The newest that the device has of every channel of a community, for lists that look at all of them at once.
import { type QueryClient, useQuery, useQueryClient } from '@tanstack/react-query';
import { useEffect, useMemo } from 'react';
import type { ChannelId, CommunityId } from '#src/core/contracts/ids.ts';
import { channelScope } from '#src/core/names/wire-scopes.ts';
import { useBootSettled } from '#src/core/sync/boot-settled.ts';
import { useWireScopes } from '#src/shell/gestures/use-wire-scopes.ts';
import { shareRowsByRumorId } from '#src/chat/timeline/fold/share-rows.ts';
import { NO_RETRY_QUERY_OPTIONS } from '#src/core/query-options.ts';
import { type Throttle, throttled } from '#src/community/sync/history/throttle.ts';
import { loadRecentByChannel } from '#src/community/sync/store/channel-queries.ts';
import type { ChannelRumor } from '#src/community/sync/store/community-store.ts';

/** The newest that the device has of each channel. */
const communityRumorsKey = (communityId: string | null, channelIds: string) =>
  ['tavrine-community-rumors', communityId, channelIds] as const;

type RumorsByChannel = ReadonlyMap<ChannelId, readonly ChannelRumor[]>;

const PER_CHANNEL = 200;
const REREAD_MS = 250;
const NONE: RumorsByChannel = new Map();

/** A channel keeps its list for as long as nothing in it changes. */
export function useCommunityRecentRumors(
  communityIdHex: CommunityId | undefined,
  channelIds: readonly ChannelId[],
): { readonly byChannel: RumorsByChannel; readonly isLoading: boolean } {
  const queryClient = useQueryClient();
  // Whoever puts them into another order changes nothing in them.
  const joinedIds = channelIds.toSorted().join();
  const queryKey = useMemo(() => communityRumorsKey(communityIdHex ?? null, joinedIds), [communityIdHex, joinedIds]);
  const isEnabled = useBootSettled() && communityIdHex !== undefined && channelIds.length > 0;
  const { data = NONE, isPending } = useQuery({
    ...NO_RETRY_QUERY_OPTIONS,
    queryKey,
    queryFn: ({ signal }): Promise<RumorsByChannel> =>
      loadRecentByChannel(communityIdHex!, channelIds, { perChannel: PER_CHANNEL, signal }),
    enabled: isEnabled,
    // Another channel was made or deleted, and nothing is new in the others.
    placeholderData: (before, last) => (last?.queryKey[1] === communityIdHex ? before : undefined),
    staleTime: Number.POSITIVE_INFINITY,
    structuralSharing: false,
  });
  useWireScopes((scopes) => {
    const changed = channelIds.filter((id) => scopes.has(channelScope(id)));
    if (communityIdHex && changed.length > 0) rereadOf(queryClient, communityIdHex, queryKey).ring(changed);
  });
  // What comes while nobody listens is read at the next visit.
  useEffect(
    () => () => void queryClient.invalidateQueries({ queryKey, exact: true, refetchType: 'none' }),
    [queryClient, queryKey],
  );
  return { byChannel: data, isLoading: isEnabled && isPending };
}

type RumorsKey = ReturnType<typeof communityRumorsKey>;

interface Reread {
  ring(channelIds: readonly ChannelId[]): void;
}

/** Several screens show the same list; it is read again once for all of them. */
const rereads = new WeakMap<QueryClient, Map<string, Reread>>();

function rereadOf(queryClient: QueryClient, communityIdHex: CommunityId, queryKey: RumorsKey): Reread {
  const ofClient = rereads.get(queryClient) ?? new Map<string, Reread>();
  rereads.set(queryClient, ofClient);
  const name = queryKey.join('|');
  let reread = ofClient.get(name);
  if (!reread) ofClient.set(name, (reread = createReread(queryClient, communityIdHex, queryKey)));
  return reread;
}

function createReread(queryClient: QueryClient, communityIdHex: CommunityId, queryKey: RumorsKey): Reread {
  const changed = new Set<ChannelId>();
  const throttle: Throttle = throttled(REREAD_MS, () => {
    const ids = [...changed];
    changed.clear();
    void loadRecentByChannel(communityIdHex, ids, { perChannel: PER_CHANNEL })
      .then((fresh) => {
        // All channels are being read since before the change, and what that finds will take the place of this.
        if (queryClient.isFetching({ queryKey, exact: true }) > 0) return ring(ids);
        queryClient.setQueryData<RumorsByChannel>(queryKey, (known) => known && withFresh(known, fresh));
      })
      .catch(() => {}); // The next change reads them.
  });
  const ring = (channelIds: readonly ChannelId[]) => {
    for (const id of channelIds) changed.add(id);
    throttle.ring();
  };
  return { ring };
}

/** A message stays the same row, so that the screening for spam looks at new ones only. */
function withFresh(known: RumorsByChannel, fresh: RumorsByChannel): RumorsByChannel {
  const share = (id: ChannelId, rumors: unknown) =>
    shareRowsByRumorId(known.get(id), rumors) as readonly ChannelRumor[];
  const shared = Array.from(fresh, ([id, rumors]) => [id, share(id, rumors)] as const);
  const changed = shared.filter(([id, rumors]) => rumors !== known.get(id));
  return changed.length > 0 ? new Map([...known, ...changed]) : known;
}
