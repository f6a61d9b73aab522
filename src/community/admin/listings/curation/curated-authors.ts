import { FOLLOW_LIST_KIND, followListPubkeys } from '#src/accounts/lists/follows/follow-list.ts';
import { chunksOf } from '#src/core/chunks-of.ts';
import type { NostrEvent } from '#src/core/contracts/events.ts';
import { isHex64 } from '#src/core/contracts/ids.ts';
import type { RelayPool } from '#src/core/contracts/relay.ts';
import { discoverCuratedKey } from '#src/core/names/kv-prefixes.ts';
import { tagValue } from '#src/core/nostr/tags.ts';
import { getLocalDb } from '#src/core/store/local-db.ts';
import { dedupeEvents, type DiscoverPool, FILTER_SIZE, fanOutQuery } from '../fan-out-query.ts';
import { curationKey, type CurationSource } from './curation-source.ts';

type ListSource = Extract<CurationSource, { type: 'list' }>;
type FollowsSource = Extract<CurationSource, { type: 'follows' }>;

/** A combined key for several sources. */
export const curationKeys = (sources: readonly CurationSource[]): string => sources.map(curationKey).join('+');

export const storedAuthors = (stored: unknown): readonly string[] | undefined =>
  Array.isArray(stored) && stored.length > 0 ? stored.filter(isHex64) : undefined;

/** All users recommended by the curators. Lists that no relay has at the moment are taken from the last result. */
export async function resolveCuratedAuthors(
  pool: Pick<RelayPool, 'relay' | 'asGuest'>,
  relays: readonly string[],
  sources: readonly CurationSource[],
  signal?: AbortSignal,
): Promise<readonly string[]> {
  // Relays that only appear in a curator's address are used as a guest, so they don't learn about the account.
  const careful: DiscoverPool = { relay: (url) => (relays.includes(url) ? pool : pool.asGuest).relay(url) };
  const lists = sources.filter((source) => source.type === 'list');
  const people = sources.filter((source) => source.type === 'follows');
  const [named, followed] = await Promise.all([
    Promise.all(lists.map((list) => readListSource(careful, relays, list, signal))),
    readFollowSources(careful, relays, people, signal),
  ]);
  signal?.throwIfAborted();
  const key = curationKeys(sources);
  const known = people.length > 0 && !followed.isFound ? await readCurated(key) : undefined;
  return known ?? keepCurated(key, [...named.flat(), ...followed.members]);
}

async function readListSource(
  pool: DiscoverPool,
  relays: readonly string[],
  list: ListSource,
  signal: AbortSignal | undefined,
): Promise<readonly string[]> {
  const { identifier, kind, pubkey } = list;
  const filter = { kinds: [kind], authors: [pubkey], '#d': [identifier], limit: 1 };
  const events = dedupeEvents(await fanOutQuery(pool, withHints(relays, [list]), [[filter]], signal));
  const newest = newestOf(
    events.filter(
      (event) => event.kind === kind && event.pubkey === pubkey && (tagValue(event.tags, 'd') ?? '') === identifier,
    ),
  );
  const members = followListPubkeys(newest);
  const key = curationKey(list);
  return members.length > 0 ? keepCurated(key, members) : ((await readCurated(key)) ?? []);
}

async function readFollowSources(
  pool: DiscoverPool,
  relays: readonly string[],
  people: readonly FollowsSource[],
  signal: AbortSignal | undefined,
): Promise<{ readonly members: readonly string[]; readonly isFound: boolean }> {
  if (people.length === 0) return { members: [], isFound: true };
  const curators = people.map(({ pubkey }) => pubkey);
  const lists = await readFollowLists(pool, withHints(relays, people), curators, { signal });
  return {
    members: curators.flatMap((curator) => [curator, ...(lists.get(curator) ?? [])]),
    isFound: [...lists.values()].some((follows) => follows.length > 0),
  };
}

export interface FollowListOptions {
  readonly signal?: AbortSignal | undefined;
  readonly timeoutMs?: number;
  readonly graceMs?: number;
}

/** The users that each of these people follows, as far as relays know. */
export async function readFollowLists(
  pool: DiscoverPool,
  relays: readonly string[],
  people: readonly string[],
  { signal, ...patience }: FollowListOptions,
): Promise<ReadonlyMap<string, readonly string[]>> {
  const groups = chunksOf(people, FILTER_SIZE).map((authors) => [
    { kinds: [FOLLOW_LIST_KIND], authors, limit: authors.length },
  ]);
  const events = dedupeEvents(await fanOutQuery(pool, relays, groups, signal, patience));
  const wanted = new Set(people);
  const newest = new Map<string, NostrEvent>();
  for (const event of events) {
    if (event.kind !== FOLLOW_LIST_KIND || !wanted.has(event.pubkey)) continue;
    if (event.created_at > (newest.get(event.pubkey)?.created_at ?? -1)) newest.set(event.pubkey, event);
  }
  return new Map([...newest].map(([pubkey, event]) => [pubkey, followListPubkeys(event)]));
}

const withHints = (relays: readonly string[], sources: readonly { readonly relays: readonly string[] }[]): string[] => [
  ...new Set([...relays, ...sources.flatMap((source) => source.relays)]),
];

const newestOf = (events: readonly NostrEvent[]): NostrEvent | undefined =>
  events.toSorted((a, b) => b.created_at - a.created_at)[0];

const readCurated = async (curators: string): Promise<readonly string[] | undefined> =>
  storedAuthors(
    await getLocalDb()
      .kv.get(discoverCuratedKey(curators))
      .catch(() => undefined),
  );

function keepCurated(curators: string, members: readonly string[]): readonly string[] {
  const distinct = [...new Set(members)];
  if (distinct.length > 0) {
    getLocalDb()
      .kv.set(discoverCuratedKey(curators), distinct)
      .catch(() => {}); // Only a cache.
  }
  return distinct;
}
