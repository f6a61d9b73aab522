import { useSyncExternalStore } from 'react';
import type { ChannelId, EventId } from '#src/core/contracts/ids.ts';
import { useCurrentUser } from '#src/accounts/login/current-user.ts';
import { useOnline } from '#src/shell/routes/online.ts';
import { pendingSendStates, subscribeOutbox } from './channel-outbox.ts';
import type { SendState } from './types.ts';

const NONE: ReadonlyMap<EventId, SendState> = new Map();

/** How the signed-in account's own messages of the channel are getting on. */
export function usePendingSendStates(channelIdHex: ChannelId | undefined): ReadonlyMap<EventId, SendState> {
  useOnline(); // They read differently without a network.
  const viewer = useCurrentUser().user?.pubkey;
  return useSyncExternalStore(subscribeOutbox, () =>
    viewer && channelIdHex ? pendingSendStates(viewer, channelIdHex) : NONE,
  );
}
