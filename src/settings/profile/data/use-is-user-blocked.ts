import { useEffect } from 'react';
import { checkUserBlocklist } from '#src/core/blocklist/blocklist.ts';
import { useUserBlockedPredicate } from '#src/core/blocklist/use-blocked-predicates.ts';
import { useNostr } from '#src/core/relay/nostr-provider.tsx';

/** Checks every viewed user against the operator's blocklist. */
export function useIsUserBlocked(pubkey: string | undefined): boolean {
  const { nostr } = useNostr();
  const isBlocked = useUserBlockedPredicate();
  useEffect(() => {
    if (pubkey) void checkUserBlocklist(nostr, pubkey);
  }, [nostr, pubkey]);
  return pubkey !== undefined && isBlocked(pubkey);
}
