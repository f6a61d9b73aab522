import { useSyncExternalStore } from 'react';
import { useCurrentUser } from '#src/accounts/login/current-user.ts';
import { useNostr } from '#src/core/relay/nostr-provider.tsx';
import { lazyModule } from '#src/core/waves.ts';
import type { Community } from '#src/community/protocol/types.ts';
import {
  getPendingGuestbookJoin,
  isGuestbookJoinInFlight,
  subscribePendingGuestbookJoins,
} from './pending-guestbook-joins.ts';

const loadPublishing = lazyModule('page', () => import('./publish-guestbook-join.ts'));

/** `undefined` once the guestbook contains the join. "failed" means that another attempt will follow. */
export type GuestbookJoinState = 'signing' | 'sending' | 'failed';

/** The progress of the account's own join. */
export function usePendingGuestbookJoin(community: Community | undefined) {
  const { user } = useCurrentUser();
  const { nostr } = useNostr();
  const readState = (): GuestbookJoinState | undefined => {
    const join = user && community && getPendingGuestbookJoin(user.pubkey, community.idHex);
    if (!join) return undefined;
    if (!isGuestbookJoinInFlight(join.viewer, join.communityIdHex)) return 'failed';
    return join.wrap ? 'sending' : 'signing';
  };
  const state = useSyncExternalStore(subscribePendingGuestbookJoins, readState);
  const publish = async () => {
    const { publishGuestbookJoin } = await loadPublishing();
    if (user && community) await publishGuestbookJoin(nostr, community, user.signer, user.pubkey);
  };
  const retry = () => void publish().catch(() => {}); // The state stays "failed".
  return { state, retry };
}
