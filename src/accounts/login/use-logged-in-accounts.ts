import { useQueries, useQueryClient } from '@tanstack/react-query';
import { useEffect, useSyncExternalStore } from 'react';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import type { AuthorProfile } from '#src/core/profiles/author-profile.ts';
import { authorQueryOptions } from '#src/core/profiles/author-query.ts';
import { useProfilePending } from '#src/core/profiles/profile-pending.ts';
import { wantProfiles } from '#src/core/profiles/profile-sync.ts';
import { useNostr } from '#src/core/relay/nostr-provider.tsx';
import { useEventStore } from '#src/core/store/use-event-store.tsx';
import { getLogins, subscribeLogins } from './logins.ts';

export interface LoggedInAccount extends AuthorProfile {
  /** The login's id, for `switchToLogin` and similar functions. */
  readonly id: string;
  readonly pubkey: Pubkey;
}

export interface LoggedInAccounts {
  /** Absent when signed out. */
  readonly currentUser: LoggedInAccount | undefined;
  readonly otherUsers: readonly LoggedInAccount[];
  /** Whether the current account's profile may still arrive. */
  readonly isLoading: boolean;
}

/** The accounts on this device, with their profiles. */
export function useLoggedInAccounts(): LoggedInAccounts {
  const { nostr } = useNostr();
  const queryClient = useQueryClient();
  const eventStore = useEventStore();
  const logins = useSyncExternalStore(subscribeLogins, getLogins);
  // One account can have two logins, for example with its key and with a signer.
  const pubkeys = [...new Set(logins.map(({ pubkey }) => pubkey))];
  const [current = ''] = pubkeys;
  // The device has the others' profiles. Requesting them on the same socket would show relays that the accounts belong
  // together.
  useEffect(() => wantProfiles([current], { nostr, queryClient }), [nostr, queryClient, current]);
  const profiles = useQueries({
    queries: pubkeys.map((pubkey) => authorQueryOptions(queryClient, eventStore, pubkey)),
  });
  const [currentUser, ...otherUsers] = logins.map(({ id, pubkey }) => ({
    ...profiles[pubkeys.indexOf(pubkey)]?.data,
    id,
    pubkey,
  }));
  return { currentUser, otherUsers, isLoading: useProfilePending(currentUser?.pubkey) };
}
