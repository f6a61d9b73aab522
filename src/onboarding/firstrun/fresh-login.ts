// Accounts that became active on this page, or whose data the browser has lost. Their data has to be fetched before
// anything else, unless they are new.
import { useState, useSyncExternalStore } from 'react';
import { useCurrentUser } from '#src/accounts/login/current-user.ts';
import { getBootActivePubkey } from '#src/core/config/active-account.ts';
import { isDatabaseNew, onDatabaseCreated } from '#src/core/store/new-database.ts';

let signupPubkey: string | undefined;

/** A new account has no data on relays. */
export function markSignupLogin(pubkey: string): void {
  signupPubkey = pubkey;
}

/** The account whose data has to be fetched. Undefined after `acknowledge`. */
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
