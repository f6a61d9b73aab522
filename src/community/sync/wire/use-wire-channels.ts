import { keepPreviousData, useQuery, useQueryClient } from '@tanstack/react-query';
import { useEffect, useSyncExternalStore } from 'react';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import type { RelayPool } from '#src/core/contracts/relay.ts';
import { FOLD_STATE_PREFIX } from '#src/core/names/kv-prefixes.ts';
import { communityControlScope } from '#src/core/names/wire-scopes.ts';
import { useNostr } from '#src/core/relay/nostr-provider.tsx';
import { subscribeFolded } from '#src/core/store/fold-cache.ts';
import { subscribeWireScopes } from '#src/core/store/wire-bus.ts';
import { lazyModule } from '#src/core/waves.ts';
import { countWireFocusChanges, subscribeWireFocus } from '#src/core/wire/wire-focus.ts';
import type { Community } from '#src/community/protocol/types.ts';
import { placesSignature } from '../channels/places-signature.ts';
import { NO_RETRY_QUERY_OPTIONS } from '#src/core/query-options.ts';
import { refreshCommunityState } from './community-state.ts';
import { gatherWireChannels } from './gather-wire-channels.ts';
import type { RoomMarks, WireChannelInput } from './types.ts';

/** The channels in the live subscription. `communities`: identifies the communities and their keys. */
const WIRE_CHANNELS_QUERY_KEY = ['wire', 'tavrine-channels'] as const;
const wireChannelsQueryKey = (communities: string, focusCount: number) =>
  [...WIRE_CHANNELS_QUERY_KEY, communities, focusCount] as const;

const loadWarmup = lazyModule('page', () => import('./warmup-community-history.ts'));

const STALE_MS = 30_000;
const REFRESH_MS = 120_000;
const NONE: readonly WireChannelInput[] = [];

/** The channels to subscribe to. Updated whenever a community changes or is opened. `undefined` until known. */
export function useWireChannels(
  communities: readonly Community[],
  self: Pubkey | undefined,
  marks?: RoomMarks,
): readonly WireChannelInput[] | undefined {
  const { nostr } = useNostr();
  const queryClient = useQueryClient();
  const focusCount = useSyncExternalStore(subscribeWireFocus, countWireFocusChanges);
  const { data, isPending } = useQuery({
    ...NO_RETRY_QUERY_OPTIONS,
    queryKey: wireChannelsQueryKey(communities.map(placesSignature).toSorted().join(), focusCount),
    queryFn: () =>
      self
        ? gatherWireChannels(communities, {
            self,
            marks,
            // Missing messages are loaded when the channel is opened.
            onBack: (community) => void pullBack(nostr, community).catch(() => {}),
          })
        : NONE,
    enabled: self !== undefined && communities.length > 0,
    staleTime: STALE_MS,
    refetchInterval: REFRESH_MS,
    placeholderData: keepPreviousData,
    structuralSharing: false,
  });

  useEffect(() => {
    const releases = [
      subscribeFolded((name) => {
        if (name.startsWith(FOLD_STATE_PREFIX)) {
          void queryClient.invalidateQueries({ queryKey: WIRE_CHANNELS_QUERY_KEY });
        }
      }),
      subscribeWireScopes((changed) => {
        for (const community of communities) {
          // If this fails, the subscription stays unchanged.
          if (changed.has(communityControlScope(community.idHex)))
            void refreshCommunityState(community).catch(() => {});
        }
      }),
    ];
    return () => {
      for (const release of releases) release();
    };
  }, [communities, queryClient]);
  if (communities.length === 0) return NONE;
  return isPending ? undefined : (data ?? NONE);
}

/** Loaded on demand, because communities are rarely left out. */
async function pullBack(nostr: Pick<RelayPool, 'relay'>, community: Community): Promise<void> {
  const { pullCommunityBackOnWire } = await loadWarmup();
  await pullCommunityBackOnWire(nostr, community);
}
