import { useContext } from 'react';
import type { NostrEvent } from '#src/core/contracts/events.ts';
import type { RelayUrl } from '#src/core/contracts/ids.ts';
import { CurrentUserContext } from '#src/core/publish/current-user-context.ts';
import { useNostr } from '#src/core/relay/nostr-provider.tsx';
import { useEventStore } from '#src/core/store/use-event-store.tsx';
import { type GroupWrite, writeToGroup } from './write-to-group.ts';

/** See `writeToGroup`. */
export function useGroupWrite(relayUrl: RelayUrl): (write: GroupWrite) => Promise<NostrEvent> {
  const { nostr } = useNostr();
  const eventStore = useEventStore();
  const { user } = useContext(CurrentUserContext);
  return (write) => writeToGroup({ nostr, eventStore, user }, relayUrl, write);
}
