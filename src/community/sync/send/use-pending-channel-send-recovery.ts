import { useEffect } from 'react';
import { useCurrentUser } from '#src/accounts/login/current-user.ts';
import { watchPendingSends } from './watch-pending-sends.ts';
import { useChannelDelivery } from './use-channel-delivery.ts';

/** Mounted once while somebody is signed in: what they have written gets out, whatever happened in between. */
export function usePendingChannelSendRecovery(): void {
  const viewer = useCurrentUser().user?.pubkey;
  const delivery = useChannelDelivery();
  useEffect(() => (viewer ? watchPendingSends(delivery, viewer) : undefined), [delivery, viewer]);
}
