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
import { foldAndRemember, hasCarriedOver, isFoldedControlState } from './fold-control.ts';
import type { readControlPlane } from './planes/read-planes.ts';
import { useDeferredFoldedValue } from './use-deferred-folded-value.ts';

/** Loaded later, because the first screen only shows stored data. */
const loadReading = lazyModule('following', () => import('./planes/read-planes.ts'));

function readFromRelays(...request: Parameters<typeof readControlPlane>): void {
  loadReading()
    .then((reading) => reading.readControlPlane(...request))
    .catch(() => {}); // The next screen tries again.
}

interface FoldSource {
  readonly community: Community;
  readonly rumors: readonly PlainRumor[];
  /** A different array if the rumors at the current control address have changed. */
  readonly snapshotIds?: readonly EventId[];
}

export interface ControlStateQuery {
  /** `undefined` until there are entries, or a state stored earlier. */
  readonly data: ControlState | undefined;
  readonly isLoading: boolean;
  readonly isFetching: boolean;
}

/**
 * The community's state: first the last stored one, then the one folded from its entries. If `enabled` is `false`, this
 * doesn't trigger relay requests.
 */
export function useControlState(community: Community | undefined, enabled = true): ControlStateQuery {
  const { data: rumors, isFetching, isLoading } = useControlRumors(community, enabled);
  const { data: snapshotIds } = useControlSnapshot(community);
  const source = useMemo((): FoldSource | undefined => {
    // Every community has entries, so without any they haven't arrived yet.
    if (!community || !rumors?.length) return undefined;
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

/** By the array of rumors. Shared by all screens of a community. */
const folded = new WeakMap<
  readonly PlainRumor[],
  { readonly source: FoldSource; readonly state: Promise<ControlState | undefined> }
>();

function foldSource(source: FoldSource): Promise<ControlState | undefined> {
  const { community, rumors, snapshotIds } = source;
  const known = folded.get(rumors);
  if (known?.source.community === community && known.source.snapshotIds === snapshotIds) return known.state;
  const state = foldPresent(community, rumors);
  folded.set(rumors, { source, state });
  // The next screen tries again.
  state.catch(() => folded.delete(rumors));
  return state;
}

/**
 * Loads the ids again, so that the user's own new entry counts before the component has received its address. Under a new
 * root, resolves to `undefined` until its entries arrive: those of the old one may be by people who were locked out.
 */
async function foldPresent(community: Community, rumors: readonly PlainRumor[]): Promise<ControlState | undefined> {
  if (community.rootEpoch === 0n) return foldAndRemember(community, rumors);
  const ids = await controlSnapshotIds(community.idHex, currentControlStreamKey(community).pk);
  return hasCarriedOver(rumors, ids) ? foldAndRemember(community, rumors, ids) : undefined;
}

/** The opened control entries, without duplicates. */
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
  useEffect(() => {
    if (!community || !enabled) return undefined;
    return onRelaySocketOpen((url) => {
      if (!community.relays.some((relay) => relay === url)) return;
      loadReading()
        .then((reading) => reading.readMissingControl(nostr, community))
        .catch(() => {}); // The next screen tries again.
    });
  }, [nostr, community, enabled]);
  return query;
}

/** The ids of the rumors at the current control address, for a community that has changed its root. */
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
