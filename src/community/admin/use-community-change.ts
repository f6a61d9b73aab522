import { useMutation, useQueryClient } from '@tanstack/react-query';
import { COMMUNITY_LISTS_KEY } from '#src/core/names/query-keys.ts';
import { translate } from '#src/i18n/translate.ts';
import type { Community } from '#src/community/protocol/types.ts';
import { invalidateControlQuery } from '#src/community/sync/control/control-rumors.ts';
import type { ListAccess } from '#src/community/sync/list/list-access.ts';
import { useCommunityListActions } from '#src/community/sync/list/use-community-list-actions.ts';
import { useListAccess } from '#src/community/sync/list/use-list-access.ts';
import { catchUp } from './catch-up.ts';
import { type CommunityAccess, NOT_READY } from './community-access.ts';

/** Everything that any change of a community needs. */
export type OpenCommunityAccess = CommunityAccess & ListAccess;

/** The returned function rejects without a login or community. */
export function useCommunityAccess(community: Community | undefined): () => Promise<OpenCommunityAccess> {
  const openList = useListAccess();
  const { mutateAsync: changeList } = useCommunityListActions();
  return async () => {
    if (!community) throw new Error(translate(NOT_READY));
    return { ...(await openList()), community, changeList };
  };
}

/**
 * Wraps a change of a community in a mutation: `useCommunityChange(community, renameChannel)`. Rejects with a message
 * for the user.
 */
export function useCommunityChange<Input = void, Result = void>(
  community: Community | undefined,
  change: (access: OpenCommunityAccess, input: Input) => Promise<Result>,
) {
  const queryClient = useQueryClient();
  const openAccess = useCommunityAccess(community);
  return useMutation({
    networkMode: 'always',
    mutationFn: async (input: Input) => {
      const access = await openAccess();
      await catchUp(access);
      return change(access, input);
    },
    onSuccess: async () => {
      void queryClient.invalidateQueries({ queryKey: COMMUNITY_LISTS_KEY });
      if (community) await invalidateControlQuery(queryClient, community.idHex);
    },
  });
}
