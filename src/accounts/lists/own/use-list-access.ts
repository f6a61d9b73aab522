import { useContext } from 'react';
import { RELAY_SETTINGS, selfStateRelays } from '#src/core/config/account-relays.ts';
import { useSettings } from '#src/core/config/use-setting.ts';
import { CurrentUserContext } from '#src/core/publish/current-user-context.ts';
import { useNostr } from '#src/core/relay/nostr-provider.tsx';
import { useEventStore } from '#src/core/store/use-event-store.tsx';
import type { ListAccess } from './read-list.ts';

/** Access to the signed-in account's lists; undefined when signed out. */
export function useListAccess(): ListAccess | undefined {
  const { user } = useContext(CurrentUserContext);
  const { nostr } = useNostr();
  const relaySettings = useSettings(RELAY_SETTINGS);
  const eventStore = useEventStore();
  return user && { nostr, eventStore, user, relays: selfStateRelays(relaySettings, user.pubkey).toSorted() };
}
