import { useContext, useEffect } from 'react';
import { CurrentUserContext } from '../publish/current-user-context.ts';
import { useNostr } from '../relay/nostr-provider.tsx';
import { useEventStore } from '../store/use-event-store.tsx';
import { useBootSettled } from '../sync/boot-settled.ts';
import { startWire } from './start-wire.ts';

/** Keeps the device up to date for as long as it is mounted, beginning when the first screen stands. */
export function WireSync(): null {
  const { nostr } = useNostr();
  const eventStore = useEventStore();
  const pubkey = useContext(CurrentUserContext).user?.pubkey;
  const isSettled = useBootSettled();
  useEffect(
    () => (isSettled && pubkey ? startWire({ nostr, eventStore }) : undefined),
    [nostr, eventStore, pubkey, isSettled],
  );
  return null;
}
