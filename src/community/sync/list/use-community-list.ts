import { useQuery } from '@tanstack/react-query';
import { useCurrentUser } from '#src/accounts/login/current-user.ts';
import { communityListKey } from '#src/core/names/query-keys.ts';
import { lazyModule } from '#src/core/waves.ts';
import { bootCommunityList } from './boot-community-list.ts';
import { nextRepairMs } from './repair-times.ts';
import { readSettledList } from './settled-list.ts';
import { useListAccess } from './use-list-access.ts';

const loadListSync = lazyModule('page', () => import('./sync-community-list.ts'));

const STALE_MS = 600_000;

/** The communities of the signed-in account: first as stored on this device, then as its relays have them. */
export function useCommunityList() {
  const { user } = useCurrentUser();
  const openList = useListAccess();
  return useQuery({
    queryKey: communityListKey(user?.pubkey ?? ''),
    queryFn: async ({ signal }) => {
      const access = await openList();
      await bootCommunityList(access);
      const settled = await readSettledList(access, signal);
      if (settled) return settled;
      const { syncCommunityList } = await loadListSync();
      return syncCommunityList(access, signal);
    },
    enabled: user?.signer.nip44 !== undefined,
    staleTime: STALE_MS,
    refetchInterval: ({ state }) => (user && state.data?.repairPending ? nextRepairMs(user.pubkey) : false),
    networkMode: 'always',
  });
}
