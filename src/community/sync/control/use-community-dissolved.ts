import { useQuery } from '@tanstack/react-query';
import type { Community } from '#src/community/protocol/types.ts';
import { NO_RETRY_QUERY_OPTIONS } from '#src/core/query-options.ts';
import { knownDissolvedAt, readDissolvedAt, storedDissolveMarker, writeDissolvedAt } from './dissolution.ts';

/** When a community was dissolved, in milliseconds, or `null`. */
export const dissolvedQueryKey = (communityId: string | null) => ['tavrine', 'dissolved', communityId] as const;

export const DISSOLUTION_STALE_MS = 30_000;
const REFETCH_MS = 300_000;

/** When the community was dissolved, in milliseconds; `null` if it wasn't, as far as this device knows. */
export function useCommunityDissolved(community: Community | undefined, enabled = true) {
  const isAsked = enabled && community !== undefined;
  return useQuery({
    ...NO_RETRY_QUERY_OPTIONS,
    queryKey: dissolvedQueryKey(community?.idHex ?? null),
    queryFn: async () => (community ? findDissolution(community) : null),
    enabled: isAsked,
    staleTime: DISSOLUTION_STALE_MS,
    refetchInterval: isAsked ? REFETCH_MS : false,
    initialData: () => (community ? knownDissolvedAt(community.idHex) : undefined),
  });
}

async function findDissolution(community: Community): Promise<number | null> {
  const knownMs = await readDissolvedAt(community.idHex);
  if (knownMs !== undefined) return knownMs;
  const marker = await storedDissolveMarker(community);
  if (!marker) return null;
  await writeDissolvedAt(community.idHex, marker.ms);
  return marker.ms;
}
