import { useEffect } from 'react';
import { useNostr } from '#src/core/relay/nostr-provider.tsx';
import type { Community, HeldRoot } from '#src/community/protocol/types.ts';
import { readFormerGuestbooks } from '#src/community/sync/control/planes/read-former-guestbooks.ts';
import { useGuestbookWalked } from './use-guestbook-walked.ts';

/**
 * Reads the guestbooks of former roots for staff, who see what happened under them. `isLastEnough`: stops after the
 * previous root, whose guestbook shows who was left out of the current one.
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
