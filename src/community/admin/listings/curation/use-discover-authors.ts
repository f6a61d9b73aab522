/*
 * Works out whose listings belong to a scope. useDiscoverAuthors joins the user, their follows,
 * the curators' picks and the people whom the contacts follow, and removes muted users from these
 * joined lists. The last two sources are queries, each with a seed from the local store. They run
 * only if the scope needs them and relays are known.
 */
import { useQuery } from '@tanstack/react-query';
import { useFollowList } from '#src/accounts/lists/follows/use-follow-list.ts';
import { useMuteList } from '#src/accounts/lists/mutes/use-mute-list.ts';
import { useCurrentUser } from '#src/accounts/login/current-user.ts';
import { discoverCuratedKey, discoverNetworkKey } from '#src/core/names/kv-prefixes.ts';
import { useNostr } from '#src/core/relay/nostr-provider.tsx';
import type { Authors } from '../fan-out-query.ts';
import { useDiscoverRelays } from '../use-discover-relays.ts';
import { useKvSeed } from '../use-kv-seed.ts';
import { curationKeys, resolveCuratedAuthors, storedAuthors } from './curated-authors.ts';
import type { CurationSource } from './curation-source.ts';
import { buildNetworkAuthors, parseNetworkAuthors } from './network-authors.ts';
import { useDiscoverCuration } from './use-discover-curation.ts';

/** Whose recommendations are shown: one's own, those of contacts, or also those of contacts' contacts. */
export type DiscoverScope = 'you' | 'friends' | 'network';

export interface DiscoverAuthors {
  readonly authors: Authors;
  /** Users recommended by the curators. */
  readonly packAuthors: readonly string[];
  /** The user and their contacts. */
  readonly trustedAuthors: readonly string[];
  /** Callers should wait for this before querying. */
  readonly isLoading: boolean;
}

/**
 * One shared array keeps the identity of the empty default stable between renders.
 */
const NONE: readonly string[] = [];
const CURATED_STALE_MS = 3_600_000;
const NETWORK_STALE_MS = 86_400_000;

export interface DiscoverAuthorsOptions {
  /** Whether to load the contacts' follow lists, which is a lot of data. */
  readonly buildNetwork?: boolean;
}

export function useDiscoverAuthors(
  scope: DiscoverScope,
  { buildNetwork = true }: DiscoverAuthorsOptions = {},
): DiscoverAuthors {
  const { user } = useCurrentUser();
  const { everyone, sources } = useDiscoverCuration();
  const { mutedPubkeys } = useMuteList();
  const { data: follows } = useFollowList();
  // Without a login, the network consists only of the curators' recommendations.
  const isNetwork = scope === 'network' || !user;
  const isEveryone = isNetwork && everyone;
  // If everyone is shown, the curators' picks can't change the result, so they are neither
  // requested nor returned.
  const isCurated = isNetwork && !everyone && sources.length > 0;
  const { data: packAuthors = NONE, isLoading } = useCuratedAuthors(sources, isCurated);
  // `buildNetwork` only stops the request. A list that is already in the query cache is still
  // returned and used.
  const around = useNetworkAuthors(isNetwork && !isEveryone && buildNetwork);

  // Someone who is both a contact and a curator's pick appears once. Sorting makes the result
  // independent of the order of the sources, which matters because query keys are derived from the
  // joined list.
  const unmuted = (pubkeys: readonly string[]) =>
    [...new Set(pubkeys)].filter((pubkey) => !mutedPubkeys.has(pubkey)).toSorted();
  const trustedAuthors = user ? unmuted([user.pubkey, ...(follows?.pubkeys ?? [])]) : NONE;
  // `null` means everyone, whereas an empty list means nobody, so the two must not be
  // interchanged.
  const authorsOfScope = (): Authors => {
    if (isEveryone) return null;
    if (isNetwork) return unmuted([...trustedAuthors, ...(isCurated ? packAuthors : []), ...around]);
    // Without a login `isNetwork` is true, so this line is only reached with a user. What remains
    // is 'you' or 'friends'.
    return scope === 'you' && user ? [user.pubkey] : trustedAuthors;
  };
  // Loading covers only the curators' picks. The people around the contacts are added whenever
  // they arrive, which changes `authors` and the queries that depend on it.
  return {
    authors: authorsOfScope(),
    packAuthors: isCurated ? packAuthors : NONE,
    trustedAuthors,
    isLoading: isCurated && isLoading,
  };
}

function useCuratedAuthors(sources: readonly CurationSource[], isWanted: boolean) {
  const { nostr } = useNostr();
  const relays = useDiscoverRelays();
  const keys = curationKeys(sources);
  const queryKey = ['discover', 'follow-pack', keys, relays];
  useKvSeed(isWanted ? discoverCuratedKey(keys) : undefined, queryKey, (stored) => {
    const data = storedAuthors(stored);
    return data && { data };
  });
  return useQuery({
    queryKey,
    queryFn: ({ signal }) => resolveCuratedAuthors(nostr, relays, sources, signal),
    enabled: isWanted && relays.length > 0,
    staleTime: CURATED_STALE_MS,
  });
}

/** The users followed by the account's contacts. */
function useNetworkAuthors(isWanted: boolean): readonly string[] {
  const { nostr } = useNostr();
  const { user } = useCurrentUser();
  const relays = useDiscoverRelays();
  const { data: follows } = useFollowList();
  const people = follows?.pubkeys ?? NONE;
  const pubkey = user?.pubkey ?? '';
  // The key holds the account but neither relays nor contacts, so following one more person
  // doesn't start this large read again. The list counts as fresh for 24 hours.
  const queryKey = ['discover', 'network', pubkey];
  useKvSeed(pubkey ? discoverNetworkKey(pubkey) : undefined, queryKey, parseNetworkAuthors);
  // buildNetworkAuthors throws if it finds no lists, so `retry: 2` allows up to three attempts.
  // The unlimited `gcTime` keeps the list in memory when no component uses it.
  const { data = NONE } = useQuery({
    queryKey,
    queryFn: ({ signal }) => buildNetworkAuthors(nostr, relays, pubkey, people, signal),
    enabled: isWanted && pubkey !== '' && relays.length > 0 && people.length > 0,
    staleTime: NETWORK_STALE_MS,
    gcTime: Infinity,
    retry: 2,
  });
  return pubkey ? data : NONE;
}
