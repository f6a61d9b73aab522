import { useEffect } from 'react';
import { useCurrentUser } from '#src/accounts/login/current-user.ts';
import { syncLog } from '#src/core/debug/sync-log.ts';
import { useNostr } from '#src/core/relay/nostr-provider.tsx';
import { refoundRejoinMs } from '#src/community/protocol/guestbook/refound-rejoin.ts';
import type { Community } from '#src/community/protocol/types.ts';
import {
  getPendingGuestbookJoin,
  pendingGuestbookJoinsReady,
  savePendingGuestbookJoin,
} from './pending-guestbook-joins.ts';
import { setPlaneMark } from './plane-marks.ts';
import { publishGuestbookJoin } from './publish-guestbook-join.ts';
import { useGuestbook } from './use-guestbook.ts';
import { useGuestbookWalked } from './use-guestbook-walked.ts';

/** Publishes the account's join again if it was lost when the community got a new root. */
export function useRestoreOwnJoin(community: Community | undefined): void {
  const { user } = useCurrentUser();
  const { nostr } = useNostr();
  const { coalesceOpts, data: rumors } = useGuestbook(community);
  const isWalked = useGuestbookWalked(community);
  useEffect(() => {
    if (!user || !community || !isWalked || !rumors || !coalesceOpts) return;
    // Without the roles, the banned members aren't known yet.
    if (coalesceOpts.banned === undefined || !setPlaneMark(community, 'restored')) return;
    const { pubkey, signer } = user;
    const restore = async () => {
      await pendingGuestbookJoinsReady();
      if (getPendingGuestbookJoin(pubkey, community.idHex)) return;
      const ms = refoundRejoinMs(rumors, coalesceOpts, pubkey, community.owner);
      if (ms === undefined) return;
      syncLog('guestbook', `${community.idHex.slice(0, 8)}: no Join of ours stands on this plane; restoring it`);
      savePendingGuestbookJoin({ viewer: pubkey, communityIdHex: community.idHex, ms });
      await publishGuestbookJoin(nostr, community, signer, pubkey);
    };
    void restore();
  }, [nostr, user, community, isWalked, rumors, coalesceOpts]);
}
