import { useQuery, useQueryClient } from '@tanstack/react-query';
import { useEffect } from 'react';
import { syncLog } from '#src/core/debug/sync-log.ts';
import { useNostr } from '#src/core/relay/nostr-provider.tsx';
import { useBootSettled } from '#src/core/sync/boot-settled.ts';
import { lastFocusedWireKey } from '#src/core/wire/wire-focus.ts';
import { rootNameOf } from '#src/community/protocol/keys/root-name.ts';
import type { Community } from '#src/community/protocol/types.ts';
import { communityFromEntry } from '../list/join-material.ts';
import { useCommunityEntries } from '../list/use-community-entries.ts';
import { sweepControlPlanes } from './sweep-control-planes.ts';
import { watchAddedStreamKeys } from './watch-added-stream-keys.ts';

/** Rereads the control entries and guestbooks of all communities. */
const CONTROL_SWEEP_KEY = ['control-plane-sync'] as const;

const INTERVAL_MS = 300_000;

/** Keeps the state of all joined communities up to date, regardless of the open page. */
export function ControlPlaneSweep(): null {
  const { nostr } = useNostr();
  const queryClient = useQueryClient();
  const isSettled = useBootSettled();
  const communities = useCommunityEntries().flatMap((entry) => communityFromEntry(entry) ?? []);
  const signature = communities.map(rootsSignature).toSorted().join();
  useQuery({
    queryKey: [...CONTROL_SWEEP_KEY, signature],
    queryFn: async () => {
      await sweepControlPlanes(nostr, queryClient, communities, lastFocusedWireKey('t2:'));
      return signature;
    },
    enabled: isSettled && communities.length > 0,
    staleTime: INTERVAL_MS,
    refetchInterval: INTERVAL_MS,
  });
  useEffect(
    () =>
      watchAddedStreamKeys(() => {
        syncLog('sweep', 'new stream keys registered — re-running the plane sweep');
        void queryClient.invalidateQueries({ queryKey: CONTROL_SWEEP_KEY });
      }),
    [queryClient],
  );
  return null;
}

/** A new root means that there is more to read. */
const rootsSignature = (community: Community): string =>
  `2:${community.idHex}:${rootNameOf(community)}:${community.heldRoots.map(({ epoch }) => epoch).join('-')}`;
