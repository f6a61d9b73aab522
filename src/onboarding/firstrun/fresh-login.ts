// Accounts that became active on this page: they have something to fetch before anything else, unless they are new.
import { useState } from 'react';
import { useCurrentUser } from '#src/accounts/login/current-user.ts';
import { getBootActivePubkey } from '#src/core/config/active-account.ts';

let signupPubkey: string | undefined;

/** A new account has nothing on any relay. */
export function markSignupLogin(pubkey: string): void {
  signupPubkey = pubkey;
}

/** The account that somebody has just signed in to, until that is acknowledged. */
export function useFreshLogin() {
  const pubkey = useCurrentUser().user?.pubkey;
  const [known, setKnown] = useState<ReadonlySet<string | null>>(() => new Set([getBootActivePubkey()]));
  const isFresh = pubkey !== undefined && !known.has(pubkey) && pubkey !== signupPubkey;
  return {
    freshPubkey: isFresh ? pubkey : undefined,
    acknowledge: () => pubkey && setKnown(new Set([...known, pubkey])),
  };
}
