import { useContext } from 'react';
import { selfStateRelays } from '#src/core/config/account-relays.ts';
import { useAppContext } from '#src/core/config/app-context.ts';
import { CurrentUserContext } from '#src/core/publish/current-user-context.ts';
import { useNostr } from '#src/core/relay/nostr-provider.tsx';
import { useEventStore } from '#src/core/store/use-event-store.tsx';
import type { ListAccess } from './read-list.ts';

/** The lists of the signed-in account; nothing when nobody is signed in. */
export function useListAccess(): ListAccess | undefined {
  const { user } = useContext(CurrentUserContext);
  const { nostr } = useNostr();
  const { config } = useAppContext();
  const eventStore = useEventStore();
  return user && { nostr, eventStore, user, relays: selfStateRelays(config, user.pubkey).toSorted() };
}
