import { useQueryClient } from '@tanstack/react-query';
import { useMemo } from 'react';
import { useCurrentUser } from '#src/accounts/login/current-user.ts';
import { useNostr } from '#src/core/relay/nostr-provider.tsx';
import { useLocalSecretKey } from '../store/local/use-local-secret-key.ts';
import type { ChannelDelivery } from './channel-delivery.ts';
import { findStreamKey, renewWrap } from './renew-wrap.ts';

/** Everything needed to send the signed-in account's messages to relays. */
export function useChannelDelivery(): ChannelDelivery {
  const { nostr: pool } = useNostr();
  const queryClient = useQueryClient();
  const localSecret = useLocalSecretKey();
  const method = useCurrentUser().user?.method ?? 'nsec';
  return useMemo(
    () => ({
      pool,
      method,
      renewWrap: (entry) => renewWrap(queryClient, localSecret, entry),
      findStreamKey: (entry) => findStreamKey(queryClient, entry),
    }),
    [pool, method, queryClient, localSecret],
  );
}
