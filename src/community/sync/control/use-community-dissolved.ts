import { useQuery } from '@tanstack/react-query';
import type { RelayPool } from '#src/core/contracts/relay.ts';
import { dissolvedQueryKey } from '#src/core/names/query-keys.ts';
import { useNostr } from '#src/core/relay/nostr-provider.tsx';
import type { Community, PlainRumor } from '#src/community/protocol/types.ts';
import { NO_RETRY_QUERY_OPTIONS } from '../channels/query-options.ts';
import { ingestPlaneRumors } from '../store/store-rumors.ts';
import { findDissolveMarker } from './check-dissolved.ts';
import { knownDissolvedAt, readDissolvedAt, storedDissolveMarker, writeDissolvedAt } from './dissolution.ts';

const STALE_MS = 30_000;
const REFETCH_MS = 300_000;

/** When the community was dissolved, in milliseconds; null while it lives on. */
export function useCommunityDissolved(community: Community | undefined, enabled = true) {
  const { nostr } = useNostr();
  const isAsked = enabled && community !== undefined;
  return useQuery({
    ...NO_RETRY_QUERY_OPTIONS,
    queryKey: dissolvedQueryKey(community?.idHex ?? null),
    queryFn: async () => (community ? findDissolution(nostr, community) : null),
    enabled: isAsked,
    staleTime: STALE_MS,
    refetchInterval: isAsked ? REFETCH_MS : false,
    initialData: () => (community ? knownDissolvedAt(community.idHex) : undefined),
  });
}

async function findDissolution(pool: Pick<RelayPool, 'relay'>, community: Community): Promise<number | null> {
  const knownMs = await readDissolvedAt(community.idHex);
  if (knownMs !== undefined) return knownMs;
  const marker = (await storedDissolveMarker(community)) ?? (await askRelays(pool, community));
  if (!marker) return null;
  await writeDissolvedAt(community.idHex, marker.ms);
  return marker.ms;
}

async function askRelays(pool: Pick<RelayPool, 'relay'>, community: Community): Promise<PlainRumor | undefined> {
  const { idHex, owner, relays, rootEpoch } = community;
  const probes = relays.map((relay) => findDissolveMarker(pool, relay, idHex, owner).catch(() => undefined));
  const marker = (await Promise.all(probes)).find((found) => found !== undefined);
  // Nothing else from that address belongs among the control entries: anyone could have written it.
  if (marker) await ingestPlaneRumors(idHex, [marker], 'control', { refounded: rootEpoch > 0n });
  return marker;
}
