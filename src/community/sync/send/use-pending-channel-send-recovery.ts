import { useQueryClient } from '@tanstack/react-query';
import { useEffect } from 'react';
import { useCurrentUser } from '#src/accounts/login/current-user.ts';
import type { ChannelId, EventId } from '#src/core/contracts/ids.ts';
import { readWithdrawnScope } from '#src/core/names/wire-scopes.ts';
import { subscribeWireScopes } from '#src/core/store/wire-bus.ts';
import { removeChannelRow } from './channel-rows.ts';
import { useChannelDelivery } from './use-channel-delivery.ts';
import { watchPendingSends } from './watch-pending-sends.ts';

/** Mounted once per login. Makes sure that the user's messages are sent, even after interruptions. */
export function usePendingChannelSendRecovery(): void {
  const viewer = useCurrentUser().user?.pubkey;
  const delivery = useChannelDelivery();
  const queryClient = useQueryClient();
  useEffect(() => (viewer ? watchPendingSends(delivery, viewer) : undefined), [delivery, viewer]);
  useEffect(
    () =>
      subscribeWireScopes((scopes) => {
        for (const scope of scopes) {
          const [channelId, rumorId] = readWithdrawnScope(scope) ?? [];
          if (rumorId) removeChannelRow(queryClient, channelId as ChannelId, rumorId as EventId);
        }
      }),
    [queryClient],
  );
}
