// The opened control entries of a community in the query cache, from both the device's store and relays.
import type { QueryClient } from '@tanstack/react-query';
import type { CommunityId } from '#src/core/contracts/ids.ts';
import type { Release } from '#src/core/contracts/release.ts';
import { syncLog } from '#src/core/debug/sync-log.ts';
import { communityControlScope } from '#src/core/names/wire-scopes.ts';
import { subscribeWireScopes } from '#src/core/store/wire-bus.ts';
import type { Community, PlainRumor } from '#src/community/protocol/types.ts';
import { loadPlaneRumors } from '../store/plane-rumors.ts';
import { controlHintsReady } from './control-memory.ts';
import { mergeByRumorId } from './planes/merge-by-rumor-id.ts';
import { watchStoredPlanes } from './watch-stored-planes.ts';

/** Query key of a community's opened control rumors. Includes the roots, because each new one adds entries. */
export const controlQueryKey = (communityId: string | null, rootEpochs?: string) =>
  rootEpochs === undefined
    ? (['tavrine', 'control', communityId] as const)
    : (['tavrine', 'control', communityId, rootEpochs] as const);

/** Query key of the control rumors at the community's current control address, or at any address if omitted. */
export const controlSnapshotKey = (communityId: CommunityId | null, address?: string) =>
  ['tavrine', 'control-snapshot', communityId, ...(address === undefined ? [] : [address])] as const;

/** After a relay read this recent, newer entries arrive through the live subscription. */
export const RECENT_READ_MS = 30_000;

type Rumors = readonly PlainRumor[];

interface Seed {
  users: number;
  readonly release: Release;
}

const seeds = new WeakMap<QueryClient, Map<string, Seed>>();

export const controlRumorsKey = (community: Community | undefined) =>
  controlQueryKey(community?.idHex ?? null, community?.heldRoots.map(({ epoch }) => epoch).join() ?? '');

/** Returns the same array if nothing is new, so that nothing is folded again. */
export function joinControlRumors(known: Rumors | undefined, added: Rumors): Rumors {
  if (!known) return added;
  const ids = new Set(known.map(({ rumorId }) => rumorId));
  return added.every(({ rumorId }) => ids.has(rumorId)) ? known : mergeByRumorId(known, added);
}

export function addControlRumors(queryClient: QueryClient, community: Community, added: Rumors): void {
  if (added.length === 0) return;
  queryClient.setQueryData<Rumors>(controlRumorsKey(community), (known) => joinControlRumors(known, added));
}

/** Fills the query from the store and updates it when the store changes. Shared by all screens of a community. */
export function seedControlQuery(queryClient: QueryClient, community: Community): Release {
  let ofClient = seeds.get(queryClient);
  if (!ofClient) seeds.set(queryClient, (ofClient = new Map()));
  const shared = ofClient;
  const name = JSON.stringify(controlRumorsKey(community));
  const seed = shared.get(name) ?? { users: 0, release: startSeed(queryClient, community) };
  shared.set(name, seed);
  seed.users++;
  let isHeld = true;
  return () => {
    if (!isHeld) return;
    isHeld = false;
    if (--seed.users > 0) return;
    shared.delete(name);
    seed.release();
  };
}

function startSeed(queryClient: QueryClient, community: Community): Release {
  const { idHex } = community;
  let isStopped = false;
  const load = async (label: string) => {
    const [stored] = await Promise.all([loadPlaneRumors(idHex, 'control'), controlHintsReady()]);
    syncLog('control', `${idHex.slice(0, 8)} store seed${label}: ${stored.length} opened edition(s)`);
    if (!isStopped) addControlRumors(queryClient, community, stored);
  };
  const loadQuietly = (label: string) => void load(label).catch(() => {}); // The entries also come from relays.
  watchStoredPlanes(idHex);
  loadQuietly('');
  // The store may have changed since the last screen was closed.
  void queryClient.invalidateQueries({ queryKey: controlSnapshotKey(idHex) });
  const unsubscribe = subscribeWireScopes((scopes) => {
    if (scopes.has(communityControlScope(idHex))) loadQuietly(' (bus re-seed)');
  });
  return () => {
    isStopped = true;
    unsubscribe();
  };
}

export const invalidateControlQuery = (queryClient: QueryClient, idHex: CommunityId): Promise<void> =>
  queryClient.invalidateQueries({ queryKey: controlQueryKey(idHex) });
