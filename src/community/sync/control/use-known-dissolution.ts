import { useQuery } from '@tanstack/react-query';
import type { CommunityId } from '#src/core/contracts/ids.ts';
import { NO_RETRY_QUERY_OPTIONS } from '#src/core/query-options.ts';
import { knownDissolvedAt, readDissolvedAt } from './dissolution.ts';
import { DISSOLUTION_STALE_MS, dissolvedQueryKey } from './use-community-dissolved.ts';

/** When a community was dissolved, for former members. `undefined` while the device is being queried. */
export function useKnownDissolution(communityId: CommunityId): number | null | undefined {
  const { data = null, isPending } = useQuery({
    ...NO_RETRY_QUERY_OPTIONS,
    queryKey: dissolvedQueryKey(communityId),
    queryFn: async () => (await readDissolvedAt(communityId)) ?? null,
    staleTime: DISSOLUTION_STALE_MS,
    initialData: () => knownDissolvedAt(communityId),
  });
  return isPending ? undefined : data;
}
