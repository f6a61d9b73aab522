import { useEffect } from 'react';
import { checkUserBlocklist } from '#src/core/blocklist/blocklist.ts';
import { useUserBlockedPredicate } from '#src/core/blocklist/use-blocked-predicates.ts';
import { useNostr } from '#src/core/relay/nostr-provider.tsx';

/** The operator's list is asked about everybody who is looked at. */
export function useIsUserBlocked(pubkey: string | undefined): boolean {
  const { nostr } = useNostr();
  const isBlocked = useUserBlockedPredicate();
  useEffect(() => {
    if (pubkey) void checkUserBlocklist(nostr, pubkey);
  }, [nostr, pubkey]);
  return pubkey !== undefined && isBlocked(pubkey);
}
