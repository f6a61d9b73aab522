import { useMutation, useQuery, useQueryClient } from '@tanstack/react-query';
import { useContext } from 'react';
import { quickReactionsKey } from '#src/core/names/query-keys.ts';
import { CurrentUserContext } from '#src/core/publish/current-user-context.ts';
import { useEventStore } from '#src/core/store/use-event-store.tsx';
import { messageDescriptor } from '#src/i18n/message-descriptor.ts';
import { translate } from '#src/i18n/translate.ts';
import { evenIfQueued } from '#src/accounts/lists/own/change-list.ts';
import { pickNewestReplaceable, queryStoreByAuthor } from '#src/accounts/lists/own/editions.ts';
import { useListAccess } from '#src/accounts/lists/own/use-list-access.ts';
import {
  quickReactionListOf,
  saveQuickReactions,
  type QuickReactionChange,
  type QuickReactionListData,
} from './quick-reaction-list.ts';
import { QUICK_REACTIONS_KIND } from './quick-reaction-tags.ts';

const SIGN_IN = messageDescriptor({
  id: 'useQuickReactionList.signIn',
  defaultMessage: 'Sign in to choose quick reactions.',
});

const NO_LIST = quickReactionListOf(null);

/** The list as stored on the device. The service that watches the account's lists refreshes it. */
export function useQuickReactionList() {
  const pubkey = useContext(CurrentUserContext).user?.pubkey;
  const eventStore = useEventStore();
  const { data = NO_LIST, isFetched } = useQuery<QuickReactionListData>({
    queryKey: quickReactionsKey(pubkey),
    queryFn: async () => {
      if (!pubkey) return NO_LIST;
      const { events } = await queryStoreByAuthor(eventStore, pubkey, [QUICK_REACTIONS_KIND]);
      return quickReactionListOf(pickNewestReplaceable(events, pubkey, QUICK_REACTIONS_KIND));
    },
    enabled: pubkey !== undefined,
    staleTime: Infinity,
    networkMode: 'always',
  });
  return { ...data, isFetched };
}

export function useSaveQuickReactionList() {
  const access = useListAccess();
  const queryClient = useQueryClient();
  const queryKey = quickReactionsKey(access?.user.pubkey);
  return useMutation({
    networkMode: 'always',
    mutationFn: async (change: QuickReactionChange) => {
      if (!access) throw new Error(translate(SIGN_IN));
      const cache = {
        get: () => queryClient.getQueryData<QuickReactionListData>(queryKey),
        set: (list: QuickReactionListData) => void queryClient.setQueryData(queryKey, list),
      };
      return evenIfQueued(saveQuickReactions(access, cache, change));
    },
  });
}
