// The number of people that a user follows, and of their followers.
import { queryOptions, useQuery } from '@tanstack/react-query';
import { followListPubkeys, FOLLOW_LIST_KIND } from '#src/accounts/lists/follows/follow-list.ts';
import { getBuildConfig } from '#src/core/config/build-config.ts';
import { STATS_PROVIDER } from '#src/core/config/deployment.ts';
import type { Rumor } from '#src/core/contracts/events.ts';
import { useNostr } from '#src/core/relay/nostr-provider.tsx';
import { useEventStore } from '#src/core/store/use-event-store.tsx';
import { readDeviceFirst, type EventSource } from './read-newest.ts';

const nip85FollowersKey = (pubkey = '', provider = '') => ['nip85-followers', pubkey, provider] as const;
const followingOfKey = (pubkey = '') => ['following-of', pubkey] as const;
/** `followCount` changes when the reader follows more or fewer people, which causes a new request. */
const sharedFollowersKey = (pubkey = '', followCount = 0) => ['shared-followers', pubkey, followCount] as const;

/** What a statistics service publishes about a user (NIP-85). */
const USER_ASSERTION_KIND = 30_382;
const STATS_TIMEOUT_MS = 4_000;
const SHARED_TIMEOUT_MS = 8_000;
const STALE_MS = 300_000;
const MAX_CANDIDATES = 1_000;

/** Empty if this deployment uses no such service. */
const statsProvider = (): string => getBuildConfig('NIP85_STATS_PUBKEY') ?? STATS_PROVIDER;

export const useEventSource = (): EventSource => ({ nostr: useNostr().nostr, eventStore: useEventStore() });

export const nip85FollowerCountOptions = (source: EventSource, pubkey: string | undefined) => {
  const provider = statsProvider();
  return queryOptions({
    queryKey: nip85FollowersKey(pubkey, provider),
    queryFn: async ({ signal }) => {
      const filter = { kinds: [USER_ASSERTION_KIND], authors: [provider], '#d': [pubkey ?? ''] };
      return followerCount(await readDeviceFirst(source, filter, withLimit(signal, STATS_TIMEOUT_MS)));
    },
    enabled: Boolean(pubkey && provider),
    staleTime: STALE_MS,
    refetchOnWindowFocus: false,
    retry: false,
  });
};

export const followingOfOptions = (source: EventSource, pubkey: string | undefined) =>
  queryOptions({
    queryKey: followingOfKey(pubkey),
    queryFn: async ({ signal }) => {
      const filter = { kinds: [FOLLOW_LIST_KIND], authors: [pubkey ?? ''] };
      const list = await readDeviceFirst(source, filter, signal);
      return list ? new Set(followListPubkeys(list)).size : null;
    },
    enabled: Boolean(pubkey),
    staleTime: STALE_MS,
    refetchOnWindowFocus: false,
    retry: 1,
  });

export const useNip85FollowerCount = (pubkey: string | undefined) =>
  useQuery(nip85FollowerCountOptions(useEventSource(), pubkey));
export const useFollowingOf = (pubkey: string | undefined) => useQuery(followingOfOptions(useEventSource(), pubkey));

/** The followers of a user whom the reader also follows, best known first. */
export function useSharedFollowers(pubkey: string | undefined, followed: readonly string[]) {
  const source = useEventSource();
  return useQuery({
    queryKey: sharedFollowersKey(pubkey, followed.length),
    queryFn: ({ signal }) => readSharedFollowers(source, pubkey ?? '', followed, signal),
    enabled: Boolean(pubkey) && followed.length > 0,
    staleTime: STALE_MS,
    refetchOnWindowFocus: false,
    retry: false,
  });
}

async function readSharedFollowers(
  { nostr }: EventSource,
  pubkey: string,
  followed: readonly string[],
  signal: AbortSignal,
): Promise<readonly string[]> {
  const authors = followed.slice(0, MAX_CANDIDATES).filter((each) => each !== pubkey);
  if (authors.length === 0) return [];
  const filter = { kinds: [FOLLOW_LIST_KIND], authors, '#p': [pubkey] };
  const lists = newestBy(
    await nostr.query([filter], { signal: withLimit(signal, SHARED_TIMEOUT_MS) }),
    (event) => event.pubkey,
  );
  const followers = [...lists.values()]
    .filter(({ tags }) => tags.some(([name, value]) => name === 'p' && value === pubkey))
    .map((list) => list.pubkey);
  const provider = statsProvider();
  if (followers.length < 2 || !provider) return followers;
  const stats = { kinds: [USER_ASSERTION_KIND], authors: [provider], '#d': followers };
  const counted = await nostr.query([stats], { signal: withLimit(signal, STATS_TIMEOUT_MS) }).catch(() => []);
  const byPerson = newestBy(counted, ({ tags }) => tagOf(tags, 'd') ?? '');
  const countOf = (each: string) => followerCount(byPerson.get(each)) ?? -1;
  return followers.toSorted((a, b) => countOf(b) - countOf(a));
}

function newestBy(events: readonly Rumor[], keyOf: (event: Rumor) => string): Map<string, Rumor> {
  const newest = new Map<string, Rumor>();
  for (const event of events) {
    const known = newest.get(keyOf(event));
    if (!known || event.created_at > known.created_at) newest.set(keyOf(event), event);
  }
  return newest;
}

function followerCount(assertion: Rumor | undefined): number | null {
  const count = Number.parseInt(tagOf(assertion?.tags ?? [], 'followers') ?? '', 10);
  return Number.isFinite(count) ? count : null;
}

const tagOf = (tags: Rumor['tags'], wanted: string): string | undefined => tags.find(([name]) => name === wanted)?.[1];

const withLimit = (signal: AbortSignal, ms: number): AbortSignal => AbortSignal.any([signal, AbortSignal.timeout(ms)]);
