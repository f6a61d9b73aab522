import { keepPreviousData, useQuery, useQueryClient, type QueryClient } from '@tanstack/react-query';
import { useContext, useMemo } from 'react';
import type { Rumor } from '#src/core/contracts/events.ts';
import type { RelayPool } from '#src/core/contracts/relay.ts';
import { type AuthorProfile, AUTHORS_KEY, parseAuthorEvent } from '#src/core/profiles/author-profile.ts';
import { MuteListContext } from '#src/core/profiles/mute-list-context.ts';
import { seedAuthorProfile } from '#src/core/profiles/profile-sync.ts';
import { useNostr } from '#src/core/relay/nostr-provider.tsx';
import { FollowedPeopleContext } from './followed-people.ts';
import {
  profileMatchScore,
  profileMatchesQuery,
  profileSortName,
  rankProfiles,
  sortBy,
  type ProfileCandidate,
} from './profile-match.ts';
import { useDebouncedValue } from './use-debounced-value.ts';
import { toCandidate, useManyProfiles } from './use-many-profiles.ts';

/** Key for people whom search relays found. */
const searchProfilesKey = (query: string) => ['search-profiles', query] as const;

const SEARCH_TIMEOUT_MS = 5_000;
const SEARCH_FRESH_MS = 30_000;
const SHOWN_CANDIDATES = 10;
const SHOWN_FOLLOWED = 20;

/** Searches for people by name: first among those whom the user follows, then on search relays. */
export function useProfileSearch(text: string) {
  const { nostr } = useNostr();
  const queryClient = useQueryClient();
  const { mutedPubkeys } = useContext(MuteListContext);
  const followedPeople = useContext(FollowedPeopleContext);
  const typed = useDebouncedValue(text).trim();
  const wanted = text.trim();
  const followedProfiles = [...useManyProfiles(followedPeople, wanted !== '').values()];
  const search = useQuery({
    queryKey: searchProfilesKey(typed),
    queryFn: async ({ signal }) => {
      const events = await searchRelays(nostr, typed, signal);
      // Their names are then known as soon as one of them is chosen.
      for (const event of events) seedAuthorProfile(queryClient, event.pubkey, event);
      return toCandidates(events);
    },
    enabled: typed !== '',
    staleTime: SEARCH_FRESH_MS,
    placeholderData: keepPreviousData,
  });

  const followedPubkeys = new Set(followedPeople);
  const query = wanted.toLowerCase();
  const found = mergeFound(queryClient, { query, found: search.data, followedProfiles, followedPubkeys });
  return {
    ...search,
    // While the user is typing, the search hasn't started yet. That isn't the same as no results.
    isFetching: search.isFetching || typed !== wanted,
    data: found?.filter(({ pubkey }) => !mutedPubkeys.has(pubkey)),
    followedPubkeys,
  };
}

interface Sources {
  readonly query: string;
  readonly found: readonly ProfileCandidate[] | undefined;
  readonly followedProfiles: readonly ProfileCandidate[];
  readonly followedPubkeys: ReadonlySet<string>;
}

function mergeFound(
  queryClient: QueryClient,
  { query, found, followedProfiles, followedPubkeys }: Sources,
): readonly ProfileCandidate[] | undefined {
  if (!query) return found;
  const followed = rankProfiles(matching(followedProfiles, query), query);
  // Relays without search support return arbitrary people, and the last result may belong to a shorter text.
  const fitting = matching(found ?? [], query);
  const isAnybodyFound = followed.length > 0 || fitting.length > 0;
  const met = isAnybodyFound ? followed : searchCachedAuthors(queryClient, query, followedPubkeys);
  const known = new Set(met.map(({ pubkey }) => pubkey));
  const others = fitting.filter(({ pubkey }) => !known.has(pubkey));
  return sortBy([...met, ...others], (profile) => [profileMatchScore(profile, query)]);
}

const matching = (profiles: readonly ProfileCandidate[], query: string): ProfileCandidate[] =>
  profiles.filter((profile) => profileMatchesQuery(profile, query));

/** The people whom the user follows and who match the query. */
export function useFollowedProfileMatches(query: string, enabled = true, limit = SHOWN_FOLLOWED): ProfileCandidate[] {
  const { mutedPubkeys } = useContext(MuteListContext);
  const followed = useManyProfiles(useContext(FollowedPeopleContext), enabled);
  const shown = enabled
    ? matching([...followed.values()], query).filter(({ pubkey }) => !mutedPubkeys.has(pubkey))
    : [];
  return rankProfiles(shown, query, limit);
}

/** The best matches from a fixed list of people. Without a query, the first by name. */
export function useRestrictedMentionCandidates(
  pubkeys: readonly string[],
  query: string,
  limit = SHOWN_CANDIDATES,
): ProfileCandidate[] {
  const queryClient = useQueryClient();
  const { mutedPubkeys } = useContext(MuteListContext);
  // People who haven't written lately aren't cached yet, but must be found by name too.
  const profiles = useManyProfiles(pubkeys);
  // Memoized, because there can be thousands of people, and only the query changes while typing.
  const candidates = useMemo(() => {
    const cached = queryClient.getQueriesData<AuthorProfile>({ queryKey: AUTHORS_KEY });
    const met = new Map(cached.map(([[, pubkey], profile]) => [pubkey, toCandidate(profile)]));
    const shown = pubkeys.filter((pubkey) => !mutedPubkeys.has(pubkey));
    return shown.map((pubkey) => met.get(pubkey) ?? profiles.get(pubkey) ?? strangerOf(pubkey));
  }, [mutedPubkeys, profiles, pubkeys, queryClient]);
  const wanted = query.trim().toLowerCase();
  const isWanted = (profile: ProfileCandidate) =>
    profileMatchesQuery(profile, wanted) || profile.pubkey.startsWith(wanted);
  return rankProfiles(wanted ? candidates.filter(isWanted) : candidates, wanted, limit);
}

async function searchRelays(nostr: RelayPool, query: string, signal: AbortSignal): Promise<Rumor[]> {
  const filter = { kinds: [0], search: `${query} autocomplete:true sort:top`, limit: 10 };
  const stop = AbortSignal.any([signal, AbortSignal.timeout(SEARCH_TIMEOUT_MS)]);
  return nostr.query([filter], { signal: stop }).catch(() => []);
}

/** Searches all profiles that this page has loaded. Of equal matches, people whom the user follows come first. */
function searchCachedAuthors(
  queryClient: QueryClient,
  query: string,
  followedPubkeys: ReadonlySet<string>,
  limit = SHOWN_CANDIDATES,
): ProfileCandidate[] {
  const cached = queryClient.getQueriesData<AuthorProfile>({ queryKey: AUTHORS_KEY });
  const profiles = cached.flatMap(([, profile]) => toCandidate(profile) ?? []);
  const keysOf = (profile: ProfileCandidate) => [
    profileMatchScore(profile, query),
    followedPubkeys.has(profile.pubkey) ? 0 : 1,
    profileSortName(profile),
  ];
  return sortBy(matching(profiles, query), keysOf, limit);
}

/** The newest valid profile of each person. */
function toCandidates(events: readonly Rumor[]): ProfileCandidate[] {
  const newest = new Map<string, ProfileCandidate>();
  for (const event of events) {
    const known = newest.get(event.pubkey);
    const candidate = toCandidate(parseAuthorEvent(event));
    if (candidate && (!known || known.event.created_at < event.created_at)) newest.set(event.pubkey, candidate);
  }
  return [...newest.values()];
}

/** One object for all, because search texts are cached by it. */
const NO_METADATA = {};

const strangerOf = (pubkey: string): ProfileCandidate => ({
  pubkey,
  metadata: NO_METADATA,
  event: { id: '', pubkey, kind: 0, created_at: 0, tags: [], content: '' },
});
