// Loads a channel's stored data concurrently before the first render. The screens request one query after another, each
// after a render, and then find everything in the cache.
import type { QueryClient } from '@tanstack/react-query';
import type { ChannelId, CommunityId, Pubkey } from '#src/core/contracts/ids.ts';
import { foldStateKey } from '#src/core/names/kv-prefixes.ts';
import { communityListKey } from '#src/core/names/query-keys.ts';
import { authorQueryOptions } from '#src/core/profiles/author-query.ts';
import { getEventStore } from '#src/core/store/event-store.ts';
import type { PlainRumor } from '#src/community/protocol/types.ts';
import { loadDeferredFold } from '#src/community/sync/control/deferred-folds.ts';
import { readDissolvedAt } from '#src/community/sync/control/dissolution.ts';
import { isFoldedControlState } from '#src/community/sync/control/fold-control.ts';
import { readDeviceCopy } from '#src/community/sync/list/device-copy.ts';
import { loadPendingJoins } from '#src/community/sync/list/pending-joins.ts';
import { channelQueryKey } from '#src/community/sync/send/channel-rows.ts';
import { CHANNEL_MESSAGE_KINDS } from '#src/community/sync/store/channel-kinds.ts';
import { sightingsReady } from '#src/community/sync/store/sightings/sightings.ts';
import { prewarmTimelineSnapshot } from '#src/community/sync/store/local/timeline-snapshots.ts';

/** Never rejects: missing data is loaded again by the component that needs it. */
export async function prepareChannel(
  queryClient: QueryClient,
  viewer: Pubkey,
  communityIdHex: CommunityId,
  channelIdHex: ChannelId,
): Promise<void> {
  await Promise.allSettled([
    prepareCommunityList(queryClient, viewer),
    loadDeferredFold(foldStateKey(communityIdHex), isFoldedControlState),
    readDissolvedAt(communityIdHex),
    loadPendingJoins(viewer),
    sightingsReady(),
    prepareRows(queryClient, viewer, channelIdHex),
  ]);
}

async function prepareCommunityList(queryClient: QueryClient, viewer: Pubkey): Promise<void> {
  const copy = await readDeviceCopy(viewer);
  const queryKey = communityListKey(viewer);
  // The oldest possible date, so that relays are queried anyway.
  if (copy && !queryClient.getQueryData(queryKey)) queryClient.setQueryData(queryKey, copy, { updatedAt: 1 });
}

/** Includes the profiles of the messages' authors. */
async function prepareRows(queryClient: QueryClient, viewer: Pubkey, channelIdHex: ChannelId): Promise<void> {
  const queryKey = channelQueryKey(channelIdHex);
  await prewarmTimelineSnapshot(queryClient, viewer, channelIdHex, queryKey);
  const rows = queryClient.getQueryData<readonly PlainRumor[]>(queryKey) ?? [];
  const messages = rows.filter(({ kind }) => CHANNEL_MESSAGE_KINDS.includes(kind));
  const people = new Set([viewer, ...messages.map(({ author }) => author)]);
  await Promise.all(
    [...people].map((pubkey) => queryClient.prefetchQuery(authorQueryOptions(queryClient, getEventStore(), pubkey))),
  );
}
