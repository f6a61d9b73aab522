import { useQuery, useQueryClient } from '@tanstack/react-query';
import { useEffect, useMemo } from 'react';
import type { EventId } from '#src/core/contracts/ids.ts';
import { foldStateKey } from '#src/core/names/kv-prefixes.ts';
import { communityControlScope } from '#src/core/names/wire-scopes.ts';
import { useNostr } from '#src/core/relay/nostr-provider.tsx';
import { onRelaySocketOpen } from '#src/core/relay/relay-pool.ts';
import { subscribeWireScopes } from '#src/core/store/wire-bus.ts';
import { currentControlStreamKey } from '#src/community/protocol/editions/control-stream-keys.ts';
import { lazyModule } from '#src/core/waves.ts';
import type { Community, ControlState, PlainRumor } from '#src/community/protocol/types.ts';
import { NO_RETRY_QUERY_OPTIONS } from '#src/core/query-options.ts';
import { controlSnapshotIds } from '../store/control-snapshot-marks.ts';
import { loadPlaneRumors } from '../store/plane-rumors.ts';
import { controlHintsReady } from './control-memory.ts';
import {
  addControlRumors,
  controlRumorsKey,
  controlSnapshotKey,
  joinControlRumors,
  RECENT_READ_MS,
  seedControlQuery,
} from './control-rumors.ts';
import { foldAndRemember, isFoldedControlState } from './fold-control.ts';
import type { readControlPlane } from './planes/read-planes.ts';
import { useDeferredFoldedValue } from './use-deferred-folded-value.ts';

/** The first screen shows what the device has. What relays add comes when that stands. */
const loadReading = lazyModule('following', () => import('./planes/read-planes.ts'));

function readFromRelays(...request: Parameters<typeof readControlPlane>): void {
  loadReading()
    .then((reading) => reading.readControlPlane(...request))
    .catch(() => {}); // The next screen asks again.
}

interface FoldSource {
  readonly community: Community;
  readonly rumors: readonly PlainRumor[];
  /** Another list when other rumors stand at the present control address. */
  readonly snapshotIds?: readonly EventId[];
}

export interface ControlStateQuery {
  /** Absent until there is something to fold, now or on an earlier day. */
  readonly data: ControlState | undefined;
  readonly isLoading: boolean;
  readonly isFetching: boolean;
}

/**
 * What the community amounts to: as it was last known at once, then as its entries say. With `enabled` false no relay is
 * asked on behalf of this screen.
 */
export function useControlState(community: Community | undefined, enabled = true): ControlStateQuery {
  const { data: rumors, isFetching, isLoading } = useControlRumors(community, enabled);
  const { data: snapshotIds } = useControlSnapshot(community);
  const source = useMemo((): FoldSource | undefined => {
    // No community is without entries: until one has come there is nothing to say.
    if (!community || !rumors || rumors.length === 0) return undefined;
    if (community.rootEpoch > 0n && !snapshotIds) return undefined;
    return { community, rumors, snapshotIds };
  }, [community, rumors, snapshotIds]);
  const data = useDeferredFoldedValue(
    community && foldStateKey(community.idHex),
    source,
    foldSource,
    isFoldedControlState,
  );
  return { data, isLoading: isLoading && data === undefined, isFetching };
}

/** By the list of rumors: what all screens that show a community have folded together. */
const folded = new WeakMap<
  readonly PlainRumor[],
  { readonly source: FoldSource; readonly state: Promise<ControlState> }
>();

function foldSource(source: FoldSource): Promise<ControlState> {
  const { community, rumors, snapshotIds } = source;
  const known = folded.get(rumors);
  if (known?.source.community === community && known.source.snapshotIds === snapshotIds) return known.state;
  const state = foldPresent(community, rumors);
  folded.set(rumors, { source, state });
  // It is tried again for the next screen.
  state.catch(() => folded.delete(rumors));
  return state;
}

/** Whoever has just written something sees it, also while the screen has not heard yet where it stands. */
async function foldPresent(community: Community, rumors: readonly PlainRumor[]): Promise<ControlState> {
  const address = community.rootEpoch > 0n && currentControlStreamKey(community).pk;
  return foldAndRemember(community, rumors, address ? await controlSnapshotIds(community.idHex, address) : undefined);
}

/** The opened control entries, each once. */
export function useControlRumors(community: Community | undefined, enabled = true) {
  const { nostr } = useNostr();
  const queryClient = useQueryClient();
  useEffect(() => (community ? seedControlQuery(queryClient, community) : undefined), [queryClient, community]);
  useEffect(() => {
    if (!community || !enabled) return undefined;
    let isWanted = true;
    const onFresh = (rumors: readonly PlainRumor[]) => {
      if (isWanted) addControlRumors(queryClient, community, rumors);
    };
    readFromRelays(nostr, community, { onFresh, maxAgeMs: RECENT_READ_MS });
    return () => {
      isWanted = false;
    };
  }, [nostr, queryClient, community, enabled]);
  const query = useQuery({
    ...NO_RETRY_QUERY_OPTIONS,
    queryKey: controlRumorsKey(community),
    queryFn: async ({ queryKey }): Promise<readonly PlainRumor[]> => {
      const stored = community ? await loadPlaneRumors(community.idHex, 'control') : [];
      await controlHintsReady();
      return joinControlRumors(queryClient.getQueryData<readonly PlainRumor[]>(queryKey), stored);
    },
    enabled: enabled && community !== undefined,
    staleTime: Number.POSITIVE_INFINITY,
    structuralSharing: false,
  });
  const isUnknown = query.data?.length === 0;
  useEffect(() => {
    if (!community || !enabled || !isUnknown) return undefined;
    // Without them there is nothing to draw, and the one relay that shows them may only now be there again.
    return onRelaySocketOpen((url) => {
      if (community.relays.some((relay) => relay === url)) readFromRelays(nostr, community);
    });
  }, [nostr, community, enabled, isUnknown]);
  return query;
}

/** Which rumors stand at the present control address of a community that has got a new root. */
export function useControlSnapshot(community: Community | undefined) {
  const queryClient = useQueryClient();
  const idHex = community?.idHex;
  const address = community && community.rootEpoch > 0n ? currentControlStreamKey(community).pk : undefined;
  useEffect(() => {
    if (!idHex || !address) return undefined;
    return subscribeWireScopes((scopes) => {
      if (!scopes.has(communityControlScope(idHex))) return;
      void queryClient.invalidateQueries({ queryKey: controlSnapshotKey(idHex, address) });
    });
  }, [queryClient, idHex, address]);
  return useQuery({
    ...NO_RETRY_QUERY_OPTIONS,
    queryKey: controlSnapshotKey(idHex ?? null, address ?? ''),
    queryFn: async (): Promise<readonly EventId[]> =>
      idHex && address ? [...((await controlSnapshotIds(idHex, address)) ?? [])] : [],
    enabled: address !== undefined,
    staleTime: Number.POSITIVE_INFINITY,
  });
}
