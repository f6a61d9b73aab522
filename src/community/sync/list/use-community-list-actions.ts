import { useMutation, useQueryClient } from '@tanstack/react-query';
import { parseCommunityId } from '#src/core/contracts/ids.ts';
import { COMMUNITY_LISTS_KEY } from '#src/core/names/query-keys.ts';
import { holdsCommunity } from './live-entries.ts';
import { mutateCommunityList } from './mutate-community-list.ts';
import { purgeCommunityKeyStores } from './remove-community-locally.ts';
import type { CommunityListAction } from './types.ts';
import { useListAccess } from './use-list-access.ts';

/** Mutation key for changes of the community list, which run one after another. */
export const COMMUNITY_LIST_MUTATION_KEY = ['tavrine-list'] as const;

/** Changes the published list, one change after another. Rejects with a message for the user. */
export function useCommunityListActions() {
  const queryClient = useQueryClient();
  const openList = useListAccess();
  return useMutation({
    mutationKey: COMMUNITY_LIST_MUTATION_KEY,
    scope: { id: 'tavrine-list' },
    networkMode: 'always',
    mutationFn: async (action: CommunityListAction) => mutateCommunityList(await openList(), action),
    onSuccess: async (list, action) => {
      // Not awaited, because the caller has its result.
      void queryClient.invalidateQueries({ queryKey: COMMUNITY_LISTS_KEY });
      const removedId = action.type === 'remove' && parseCommunityId(action.communityId);
      if (removedId && !holdsCommunity(list, removedId)) await purgeCommunityKeyStores(removedId);
    },
  });
}
