import { useQueryClient } from '@tanstack/react-query';
import { useMemo } from 'react';
import { useCurrentUser } from '#src/accounts/login/current-user.ts';
import { useNostr } from '#src/core/relay/nostr-provider.tsx';
import { lazyModule } from '#src/core/waves.ts';
import { useLocalSecretKey } from '../store/local/use-local-secret-key.ts';
import type { ChannelDelivery } from './channel-delivery.ts';

/** Loaded later, because only messages that weren't confirmed are sent again. */
const loadRenewal = lazyModule('page', () => import('./renew-wrap.ts'));

/** Everything needed to send the signed-in account's messages to relays. */
export function useChannelDelivery(): ChannelDelivery {
  const { nostr: pool } = useNostr();
  const queryClient = useQueryClient();
  const localSecret = useLocalSecretKey();
  const { method = 'nsec', signer: userSigner } = useCurrentUser().user ?? {};
  // A local key also owns its wraps, so nothing is signed until it has been loaded.
  const signer = method === 'nsec' && !localSecret ? undefined : userSigner;
  return useMemo(
    () => ({
      pool,
      method,
      renewWrap: async (entry) => (await loadRenewal()).renewWrap(queryClient, localSecret, signer, entry),
      findStreamKey: async (entry) => (await loadRenewal()).findStreamKey(queryClient, entry),
    }),
    [pool, method, queryClient, localSecret, signer],
  );
}
