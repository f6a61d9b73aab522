import { useEffect } from 'react';
import { useNostr } from '#src/core/relay/nostr-provider.tsx';
import type { Community, HeldRoot } from '#src/community/protocol/types.ts';
import { readFormerGuestbooks } from '#src/community/sync/control/planes/read-former-guestbooks.ts';
import { useGuestbookWalked } from './use-guestbook-walked.ts';

/**
 * For staff, who see what happened under former roots. `isLastEnough`: only the last one tells who was left out of the present
 * root.
 */
export function useFormerGuestbooks(community: Community | undefined, isLastEnough = false): void {
  const { nostr } = useNostr();
  const isWalked = useGuestbookWalked(community);
  useEffect(() => {
    if (!community || !isWalked) return;
    const isEnough = (_: unknown, { epoch }: HeldRoot) => isLastEnough && epoch < community.rootEpoch - 1n;
    readFormerGuestbooks(nostr, community, isEnough).catch(() => {}); // The next visit tries again.
  }, [community, isLastEnough, isWalked, nostr]);
}
