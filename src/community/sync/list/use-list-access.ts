import { useQueryClient } from '@tanstack/react-query';
import { useCurrentUser } from '#src/accounts/login/current-user.ts';
import { RELAY_SETTINGS, selfStateRelays } from '#src/core/config/account-relays.ts';
import { useSettings } from '#src/core/config/use-setting.ts';
import type { Rumor } from '#src/core/contracts/events.ts';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import type { EventStore } from '#src/core/contracts/store.ts';
import { useNostr } from '#src/core/relay/nostr-provider.tsx';
import { useEventStore } from '#src/core/store/use-event-store.tsx';
import { translate } from '#src/i18n/translate.ts';
import { COMMUNITY_LIST_FRAGMENT_KIND } from './list-access.ts';
import type { ListAccess } from './list-access.ts';

const NOT_LOGGED_IN = { id: 'useCommunityList.notLoggedIn', defaultMessage: 'User is not logged in' };

/** Returns a function that collects everything needed to read and write the list. It rejects without a login. */
export function useListAccess(): () => Promise<ListAccess> {
  const { user } = useCurrentUser();
  const { nostr: pool } = useNostr();
  const relaySettings = useSettings(RELAY_SETTINGS);
  const queryClient = useQueryClient();
  const eventStore = useEventStore();
  return async () => {
    if (!user) throw new Error(translate(NOT_LOGGED_IN));
    const relays = selfStateRelays(relaySettings, user.pubkey);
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
