import { keepPreviousData, useQuery } from '@tanstack/react-query';
import { nowSeconds } from '#src/core/clock.ts';
import { collectInSlices } from '#src/core/relay/in-slices.ts';
import { useNostr } from '#src/core/relay/nostr-provider.tsx';
import { useDebouncedValue } from '#src/chat/composer/complete/use-debounced-value.ts';
import { dedupeEvents, fanOutQuery } from '#src/community/admin/listings/fan-out-query.ts';
import {
  activityFilterBatches,
  communityStreams,
  newestActivity,
  type ActivityTarget,
  type ShownCommunity,
} from '../cards/community-activity.ts';

const STALE_MS = 300_000;
/** Cards appear one by one during scrolling. */
const SETTLE_MS = 1_000;
const NONE: ReadonlyMap<string, number> = new Map();

/** When the communities were last active, in seconds, by `listingKey`. */
export function useCommunityActivity(shown: ReadonlyMap<string, ShownCommunity>): ReadonlyMap<string, number> {
  const { nostr } = useNostr();
  const settled = useDebouncedValue(shown, SETTLE_MS);
  const names = [...settled].map(([key, { publicChannelIds }]) => `${key}:${publicChannelIds.length}`);
  const { data = NONE } = useQuery({
    queryKey: ['discover', 'community-activity', names.toSorted()],
    queryFn: async ({ signal }) => {
      const targets: ActivityTarget[] = [];
      for (const [key, each] of settled) {
        const authors = await collectInSlices(communityStreams(each));
        targets.push({ key, authors, relays: each.community.relays });
      }
      const nowSecs = nowSeconds();
      const answers = await Promise.all(
        activityFilterBatches(targets, nowSecs).map(({ filters, relays }) =>
          fanOutQuery(nostr.asGuest, relays, [filters], signal),
        ),
      );
      return newestActivity(targets, dedupeEvents(answers.flat()), nowSecs);
    },
    enabled: settled.size > 0,
    placeholderData: keepPreviousData,
    staleTime: STALE_MS,
    // Maps are never structurally equal, so there is no point in comparing them.
    structuralSharing: false,
  });
  return data;
}
