import { useMutation, useQuery, useQueryClient } from '@tanstack/react-query';
import { useCurrentUser } from '#src/accounts/login/current-user.ts';
import { selfStateRelays } from '#src/core/config/account-relays.ts';
import { useAppContext } from '#src/core/config/app-context.ts';
import type { Rumor } from '#src/core/contracts/events.ts';
import { type Pubkey, parseCommunityId } from '#src/core/contracts/ids.ts';
import type { EventStore } from '#src/core/contracts/store.ts';
import { COMMUNITY_LIST_MUTATION_KEY, COMMUNITY_LISTS_KEY, communityListKey } from '#src/core/names/query-keys.ts';
import { useNostr } from '#src/core/relay/nostr-provider.tsx';
import { useEventStore } from '#src/core/store/use-event-store.tsx';
import { translate } from '#src/i18n/translate.ts';
import { bootCommunityList } from './boot-community-list.ts';
import { announceCommunityRemoval } from './community-removals.ts';
import { COMMUNITY_LIST_FRAGMENT_KIND } from './fragment-set.ts';
import type { ListAccess } from './list-access.ts';
import { mutateCommunityList } from './mutate-community-list.ts';
import { purgeCommunityKeyStores } from './remove-community-locally.ts';
import { nextRepairMs, syncCommunityList } from './sync-community-list.ts';
import type { CommunityListAction } from './types.ts';

const STALE_MS = 600_000;
const NOT_LOGGED_IN = { id: 'useCommunityList.notLoggedIn', defaultMessage: 'User is not logged in' };

/** The communities of the signed-in account, from this device at once and then as its relays have them. */
export function useCommunityList() {
  const { user } = useCurrentUser();
  const openList = useListAccess();
  return useQuery({
    queryKey: communityListKey(user?.pubkey ?? ''),
    queryFn: async ({ signal }) => {
      const access = await openList();
      await bootCommunityList(access);
      return syncCommunityList(access, signal);
    },
    enabled: user?.signer.nip44 !== undefined,
    staleTime: STALE_MS,
    refetchInterval: ({ state }) => (user && state.data?.repairPending ? nextRepairMs(user.pubkey) : false),
    networkMode: 'always',
  });
}

/** Changes the published list, one change after another. Fails with a text for the person. */
export function useCommunityListActions() {
  const queryClient = useQueryClient();
  const openList = useListAccess();
  return useMutation({
    mutationKey: COMMUNITY_LIST_MUTATION_KEY,
    scope: { id: 'tavrine-list' },
    networkMode: 'always',
    mutationFn: async (action: CommunityListAction) => mutateCommunityList(await openList(), action),
    onSuccess: async (_, action) => {
      // Not waited for: whoever made the change has its result.
      void queryClient.invalidateQueries({ queryKey: COMMUNITY_LISTS_KEY });
      const removedId = action.type === 'remove' && parseCommunityId(action.communityId);
      if (!removedId) return;
      announceCommunityRemoval(removedId);
      await purgeCommunityKeyStores(removedId);
    },
  });
}

/** Gathers what reading and writing the list takes. Fails when nobody is signed in. */
function useListAccess(): () => Promise<ListAccess> {
  const { user } = useCurrentUser();
  const { nostr: pool } = useNostr();
  const { config } = useAppContext();
  const queryClient = useQueryClient();
  const eventStore = useEventStore();
  return async () => {
    if (!user) throw new Error(translate(NOT_LOGGED_IN));
    const relays = selfStateRelays(config, user.pubkey);
    return { pool, user, queryClient, relays, localEvents: await storedFragments(eventStore, user.pubkey) };
  };
}

async function storedFragments(eventStore: Promise<EventStore>, pubkey: Pubkey): Promise<Rumor[]> {
  try {
    return await (await eventStore).query([{ kinds: [COMMUNITY_LIST_FRAGMENT_KIND], authors: [pubkey] }]);
  } catch {
    return []; // The relays have them too.
  }
}
