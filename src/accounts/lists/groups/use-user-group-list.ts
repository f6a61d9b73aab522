import { skipToken, useMutation, useQuery, useQueryClient } from '@tanstack/react-query';
import { useRemoveFromRail } from '#src/core/config/use-remove-from-rail.ts';
import { isPublishQueuedError } from '#src/core/contracts/errors.ts';
import { introduceTo } from '#src/core/relay/strange-relays.ts';
import { lazyModule } from '#src/core/waves.ts';
import { translate } from '#src/i18n/translate.ts';
import { useListAccess } from '../own/use-list-access.ts';
import { serverKey, type GroupListAction } from './group-list.ts';
import { bootGroupList, loadGroupList, type GroupListData } from './load-group-list.ts';

const loadChange = lazyModule('elsewhere', () => import('./change-group-list.ts'));

export const GROUP_LISTS_KEY = ['nip29', 'user-groups'] as const;
const groupListKey = (pubkey = '') => [...GROUP_LISTS_KEY, pubkey] as const;

const NOT_LOGGED_IN = { id: 'useUserGroupList.notLoggedIn', defaultMessage: 'User is not logged in' };
const STALE_MS = 30_000;

/**
 * The relay groups and servers of the signed-in account: first as stored on this device, then as its relays have them.
 */
export function useUserGroupList() {
  const access = useListAccess();
  const queryClient = useQueryClient();
  const queryKey = groupListKey(access?.user.pubkey);
  const cached = () => queryClient.getQueryData<GroupListData>(queryKey);
  return useQuery({
    queryKey,
    queryFn: access
      ? async ({ signal }) => {
          const known = cached() ? undefined : await bootGroupList(access);
          if (known && !cached()) queryClient.setQueryData<GroupListData>(queryKey, known);
          return loadGroupList(access, cached(), signal);
        }
      : skipToken,
    staleTime: STALE_MS,
  });
}

/** Changes the list, one change after another. Rejects with a message for the user. */
export function useUserGroupListMutation() {
  const access = useListAccess();
  const removeFromRail = useRemoveFromRail();
  const queryClient = useQueryClient();
  return useMutation({
    networkMode: 'always',
    mutationFn: async (action: GroupListAction) => {
      if (!access) throw new Error(translate(NOT_LOGGED_IN));
      if (action.type === 'add-server') introduceTo(action.url);
      if (action.type === 'add-group') introduceTo(action.ref.relay);
      const { changeGroupList } = await loadChange();
      return changeGroupList(access, action);
    },
    onSettled: (_event, error, action) => {
      // The list has changed even if it still has to reach some relays.
      const isChanged = !error || isPublishQueuedError(error);
      if (isChanged && action.type === 'remove-server') removeFromRail(serverKey(action.url));
      // Not awaited, because the caller has its result.
      void queryClient.invalidateQueries({ queryKey: GROUP_LISTS_KEY });
    },
  });
}
