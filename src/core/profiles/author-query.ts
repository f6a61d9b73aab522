import { queryOptions, type QueryClient } from '@tanstack/react-query';
import { isUserBlocked } from '../blocklist/blocklist.ts';
import type { EventStore } from '../contracts/store.ts';
import { type AuthorProfile, authorQueryKey, parseAuthorEvent } from './author-profile.ts';
import { markProfileSettled } from './profile-pending.ts';
import { wasLookedUp } from './profile-sync.ts';

const KEPT_MS = 600_000;

/** Reads a profile from the device. `wantProfiles` writes newer ones from relays to the same cache entry. */
export const authorQueryOptions = (
  queryClient: QueryClient,
  eventStore: Promise<EventStore>,
  pubkey: string | undefined,
) =>
  queryOptions({
    queryKey: authorQueryKey(pubkey ?? ''),
    queryFn: () => readProfile(queryClient, eventStore, pubkey),
    enabled: Boolean(pubkey),
    staleTime: Infinity,
    gcTime: KEPT_MS,
    refetchOnWindowFocus: false,
    retry: false,
    // The device database works offline too.
    networkMode: 'always',
  });

async function readProfile(
  queryClient: QueryClient,
  eventStore: Promise<EventStore>,
  pubkey: string | undefined,
): Promise<AuthorProfile> {
  if (!pubkey || isUserBlocked(pubkey)) return {};
  // Without a limit, the store can batch such lookups of many profiles.
  const [stored] = await (await eventStore).query([{ kinds: [0], authors: [pubkey] }]);
  const known = queryClient.getQueryData<AuthorProfile>(authorQueryKey(pubkey));
  if (known?.event && (!stored || known.event.created_at >= stored.created_at)) return known;
  if (stored) {
    markProfileSettled(pubkey);
    return parseAuthorEvent(stored);
  }
  void wasLookedUp(pubkey).then((isMissing) => isMissing && markProfileSettled(pubkey));
  return {};
}
