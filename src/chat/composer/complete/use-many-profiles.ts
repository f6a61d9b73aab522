// Loads the profiles of long lists of users, such as all members of a community, to search and sort them by name.
import { keepPreviousData, type QueryClient, useQuery } from '@tanstack/react-query';
import { isUserBlocked } from '#src/core/blocklist/blocklist.ts';
import { BoundedMap } from '#src/core/bounded-map.ts';
import { chunksOf } from '#src/core/chunks-of.ts';
import { steadyMs } from '#src/core/clock.ts';
import type { NostrFilter, Rumor } from '#src/core/contracts/events.ts';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import type { RelayPool } from '#src/core/contracts/relay.ts';
import type { EventStore } from '#src/core/contracts/store.ts';
import { registerExitReset } from '#src/core/exit-resets.ts';
import { type AuthorProfile, parseAuthorEvent, type ProfileMetadata } from '#src/core/profiles/author-profile.ts';
import { profileRelayHints } from '#src/core/profiles/profile-sync.ts';
import { mapInSlices } from '#src/core/relay/in-slices.ts';
import { useNostr } from '#src/core/relay/nostr-provider.tsx';
import { useEventStore } from '#src/core/store/use-event-store.tsx';
import { crowdOf } from '../crowd-of.ts';
import { type ProfileCandidate, textsOf } from './profile-match.ts';

/** By public key. Users without a profile are missing. */
export type ManyProfiles = ReadonlyMap<string, ProfileCandidate>;

const KEY = 'many-profiles';
const NOBODY: ManyProfiles = new Map();
const FRESH_MS = 300_000;
const READ_AT_ONCE = 200;
/** Few relays have a lower limit for one answer. */
const ASKED_AT_ONCE = 500;
const TIMEOUT_MS = 15_000;

/**
 * By public key, when the profile was last requested. Many users have none, and shouldn't be requested again whenever
 * someone joins and the list changes.
 */
const askedMs = new BoundedMap<string, number>(20_000);

/** Returns the profiles stored on this device first, and then also those that only relays have. */
export function useManyProfiles(people: readonly string[], enabled = true): ManyProfiles {
  const { nostr } = useNostr();
  const eventStore = useEventStore();
  const { data = NOBODY } = useQuery({
    queryKey: [KEY, crowdOf(people)],
    queryFn: async ({ client, queryKey, signal }) => {
      const profiles = knownProfiles(client, people);
      const onFound = () => client.setQueryData<ManyProfiles>(queryKey, new Map(profiles));
      await loadProfiles(people, profiles, { nostr, eventStore: await eventStore, signal }, onFound);
      return new Map(profiles);
    },
    enabled: enabled && people.length > 0,
    staleTime: FRESH_MS,
    placeholderData: keepPreviousData,
    structuralSharing: false,
    // Stored profiles are available offline.
    networkMode: 'always',
  });
  return data;
}

/** Reuses the profiles of earlier lists, because a new list mostly contains the same users. */
function knownProfiles(client: QueryClient, people: readonly string[]): Map<string, ProfileCandidate> {
  const lists = client.getQueriesData<ManyProfiles>({ queryKey: [KEY] }).flatMap(([, data]) => data ?? []);
  return new Map(
    people.flatMap((pubkey) => {
      const known = lists.find((list) => list.has(pubkey))?.get(pubkey);
      return known ? [[pubkey, known] as const] : [];
    }),
  );
}

interface ProfileSources {
  readonly nostr: RelayPool;
  readonly eventStore: EventStore;
  readonly signal: AbortSignal;
}

/** Adds the profiles to `profiles`. Calls `onFound` after each batch. */
export async function loadProfiles(
  people: readonly string[],
  profiles: Map<string, ProfileCandidate>,
  { eventStore, nostr, signal }: ProfileSources,
  onFound: () => void,
): Promise<void> {
  registerExitReset('asked profiles', () => askedMs.clear());
  const take = (events: readonly Rumor[]) =>
    mapInSlices(events, (event) => {
      const candidate = isUserBlocked(event.pubkey) ? undefined : toCandidate(parseAuthorEvent(event));
      const known = profiles.get(event.pubkey);
      if (!candidate || (known && known.event.created_at >= event.created_at)) return;
      // Prepares the search.
      textsOf(candidate.metadata);
      profiles.set(event.pubkey, candidate);
    });
  const found = new Set<string>();
  for (const authors of chunksOf(people, READ_AT_ONCE)) {
    const events = await eventStore.query([{ kinds: [0], authors }], { signal });
    for (const { pubkey } of events) found.add(pubkey);
    await take(events);
  }
  if (found.size > 0) onFound();

  const isWorthAsking = (pubkey: string) =>
    !found.has(pubkey) && steadyMs() - (askedMs.get(pubkey) ?? -Infinity) >= FRESH_MS;
  for (const authors of chunksOf(people.filter(isWorthAsking), ASKED_AT_ONCE)) {
    const events = await askRelays(nostr, authors, signal);
    signal.throwIfAborted();
    // No relay has answered. These profiles are requested again when a list is loaded next.
    if (!events) return;
    for (const pubkey of authors) askedMs.renew(pubkey, steadyMs());
    if (events.length === 0) continue;
    await take(events);
    onFound();
  }
}

/**
 * Queries the account's relays, and then the hinted relays for missing profiles. The pool stores the results on this
 * device. Resolves to `undefined` when no relay has answered.
 */
async function askRelays(
  nostr: RelayPool,
  authors: readonly string[],
  signal: AbortSignal,
): Promise<readonly Rumor[] | undefined> {
  const ask = (relays: Pick<RelayPool, 'query'>, wanted: readonly string[]) => {
    const filter: NostrFilter = { kinds: [0], authors: wanted, limit: wanted.length };
    const stop = AbortSignal.any([signal, AbortSignal.timeout(TIMEOUT_MS)]);
    return relays.query([filter], { signal: stop }).catch(() => undefined);
  };
  const events = await ask(nostr, authors);
  const found = new Set(events?.map(({ pubkey }) => pubkey));
  const missing = authors.filter((pubkey) => !found.has(pubkey));
  const hints = profileRelayHints(nostr);
  const others = missing.length > 0 && hints.length > 0 ? await ask(nostr.group(hints), missing) : undefined;
  return events || others ? [...(events ?? []), ...(others ?? [])] : undefined;
}

/** The format that member lists use. */
export const metadataOf = (profiles: ManyProfiles): ReadonlyMap<Pubkey, ProfileMetadata> =>
  new Map([...profiles].map(([pubkey, { metadata }]) => [pubkey as Pubkey, metadata]));

export const toCandidate = ({ metadata, event }: AuthorProfile = {}): ProfileCandidate | undefined =>
  metadata && event && { pubkey: event.pubkey, metadata, event };
