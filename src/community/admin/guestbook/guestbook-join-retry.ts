import { useEffect, useEffectEvent } from 'react';
import { useCurrentUser } from '#src/accounts/login/current-user.ts';
import { deviceMs, every } from '#src/core/clock.ts';
import { useNostr } from '#src/core/relay/nostr-provider.tsx';
import { communityFromEntry } from '#src/community/sync/list/join-material.ts';
import { useCommunityEntries } from '#src/community/sync/list/use-community-entries.ts';
import { pendingGuestbookJoinsOf, pendingGuestbookJoinsReady } from './pending-guestbook-joins.ts';
import { GUESTBOOK_JOIN_BACKOFF_MS, publishGuestbookJoin } from './publish-guestbook-join.ts';

const PASS_MS = 30_000;

/** Retries until the account's joins are published in all its guestbooks. Mounted once per login. */
export function GuestbookJoinRetry(): null {
  const { user } = useCurrentUser();
  const { nostr } = useNostr();
  const entries = useCommunityEntries();
  const viewer = user?.pubkey;

  const pass = useEffectEvent((isForced: boolean) => {
    if (!user) return;
    for (const { communityIdHex, nextAttemptAt } of pendingGuestbookJoinsOf(user.pubkey)) {
      const entry = entries.find(({ community_id }) => community_id === communityIdHex);
      const community = entry && communityFromEntry(entry);
      const waitMs = nextAttemptAt - deviceMs();
      // A longer wait means that the device's clock was set back since.
      const isEarly = waitMs > 0 && waitMs <= GUESTBOOK_JOIN_BACKOFF_MS.at(-1)!;
      if (!community || (!isForced && isEarly)) continue;
      void publishGuestbookJoin(nostr, community, user.signer, user.pubkey);
    }
  });

  const communityIds = entries.map(({ community_id }) => community_id).join();
  useEffect(() => {
    if (!viewer || !communityIds) return undefined;
    let isMounted = true;
    const check = () => void pendingGuestbookJoinsReady().then(() => isMounted && pass(false));
    const retryAll = () => pass(true);
    check();
    const stop = every(PASS_MS, check);
    window.addEventListener('online', retryAll);
    return () => {
      isMounted = false;
      stop();
      window.removeEventListener('online', retryAll);
    };
  }, [viewer, communityIds]);
  return null;
}
