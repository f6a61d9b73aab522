// Accounts that became active on this page, or whose data the browser has lost: they have something to fetch before
// anything else, unless they are new.
import { useState, useSyncExternalStore } from 'react';
import { useCurrentUser } from '#src/accounts/login/current-user.ts';
import { getBootActivePubkey } from '#src/core/config/active-account.ts';
import { isDatabaseNew, onDatabaseCreated } from '#src/core/store/new-database.ts';

let signupPubkey: string | undefined;

/** A new account has nothing on any relay. */
export function markSignupLogin(pubkey: string): void {
  signupPubkey = pubkey;
}

/** The account that has to be fetched, until that is acknowledged. */
export function useFreshLogin() {
  const pubkey = useCurrentUser().user?.pubkey;
  const isDeviceNew = useSyncExternalStore(onDatabaseCreated, isDatabaseNew);
  const [known, setKnown] = useState<ReadonlySet<string>>(new Set());
  const isFresh =
    pubkey !== undefined &&
    pubkey !== signupPubkey &&
    !known.has(pubkey) &&
    (isDeviceNew || pubkey !== getBootActivePubkey());
  return {
    freshPubkey: isFresh ? pubkey : undefined,
    acknowledge: () => pubkey && setKnown(new Set([...known, pubkey])),
  };
}
