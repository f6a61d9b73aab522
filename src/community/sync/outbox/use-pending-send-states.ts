import { useSyncExternalStore } from 'react';
import type { ChannelId, EventId } from '#src/core/contracts/ids.ts';
import { useCurrentUser } from '#src/accounts/login/current-user.ts';
import { useOnline } from '#src/shell/routes/online.ts';
import { pendingSendStates, subscribeOutbox } from './channel-outbox.ts';
import type { SendState } from './types.ts';

const NONE: ReadonlyMap<EventId, SendState> = new Map();

/** The sending states of the signed-in account's messages in the channel. */
export function usePendingSendStates(channelIdHex: ChannelId | undefined): ReadonlyMap<EventId, SendState> {
  useOnline(); // The states depend on whether the device is online.
  const viewer = useCurrentUser().user?.pubkey;
  return useSyncExternalStore(subscribeOutbox, () =>
    viewer && channelIdHex ? pendingSendStates(viewer, channelIdHex) : NONE,
  );
}
