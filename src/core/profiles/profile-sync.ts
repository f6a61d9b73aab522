// Keeps the profiles of everyone on the screen current, with one job for all of them.
import type { QueryClient } from '@tanstack/react-query';
import { isUserBlocked } from '../blocklist/blocklist.ts';
import { BoundedMap } from '../bounded-map.ts';
import { chunksOf } from '../chunks-of.ts';
import { deviceMs, sleep } from '../clock.ts';
import { normalizeRelayList } from '../config/relay-url.ts';
import type { NostrFilter, Rumor } from '../contracts/events.ts';
import type { RelayUrl } from '../contracts/ids.ts';
import type { RelayClient, RelayPool } from '../contracts/relay.ts';
import type { Release } from '../contracts/release.ts';
import { perfSample } from '../debug/performance-timeline.ts';
import { registerExitReset } from '../exit-resets.ts';
import { PROFILE_FRESH_PREFIX } from '../names/kv-prefixes.ts';
import { getEventStore } from '../store/event-store.ts';
import { KvPrefixMap } from '../store/kv-prefix-map.ts';
import { forceSyncTopic, registerSyncTopic, wantSyncTopic } from '../sync/sync-scheduler.ts';
import type { SyncRun } from '../sync/types.ts';
import { type AuthorProfile, authorQueryKey, parseAuthorEvent } from './author-profile.ts';
import { markProfileSettled, resetProfilesPending } from './profile-pending.ts';

interface ProfileSource {
  readonly nostr: RelayPool;
  readonly queryClient: QueryClient;
}

/** What this page has learned from looking a person up. */
interface Lookup {
  readonly isFound: boolean;
  /** Lookups in a row that found nothing. */
  readonly misses: number;
  /** Which hint relays there were. */
  readonly hintGeneration: number;
}

const TOPIC = 'profiles';
const FOUND_FRESH_MS = 900_000;
const MISSING_FRESH_MS = 60_000;
const MAX_MISSING_FRESH_MS = 1_800_000;
const MAX_HINT_RELAYS = 6;
const AUTHORS_A_REQUEST = 50;
/** Nobody is asked for twice in a row, so whoever comes on the screen next need not stay nameless for long. */
const PAUSE_MS = 250;
/** A list that is just being drawn asks for its people one after another. */
const GATHER_MS = 50;
const REQUEST_TIMEOUT_MS = 15_000;
/** How much longer than the account's relays the hinted ones may take. Whoever is wanted meanwhile waits as long. */
const HINT_PATIENCE_MS = 3_000;

const NEVER: Lookup = { isFound: false, misses: 0, hintGeneration: 0 };

/** How often each is wanted. */
const wanted = new Map<string, number>();
const hints = new Map<RelayUrl, number>();
/** Raised when a relay comes that was not asked before: it may know those whom the others don't. */
let hintGeneration = 0;
const lookups = new BoundedMap<string, Lookup>(10_000);
/** When each person was last looked up, also before this page was opened. */
const freshness = new KvPrefixMap<number>({ prefix: PROFILE_FRESH_PREFIX });
let source: ProfileSource | undefined;
let releaseTopic: Release | undefined;

export function startProfiles(): Release {
  registerSyncTopic(TOPIC, { minIntervalMs: PAUSE_MS, staleAfterMs: 60_000, handler: syncProfiles });
  return registerExitReset('profiles', resetProfileFreshness);
}

/** Keeps these profiles current until released; they arrive in the query cache. */
export function wantProfiles(pubkeys: readonly string[], from: ProfileSource): Release {
  const keys = [...new Set(pubkeys)].filter(Boolean);
  if (keys.length === 0) return () => {};
  source = from;
  for (const key of keys) countUp(wanted, key);
  releaseTopic ??= wantSyncTopic(TOPIC);
  if (keys.some(isWorthForcing)) forceSyncTopic(TOPIC);
  return () => {
    for (const key of keys.splice(0)) countDown(wanted, key);
    if (wanted.size > 0) return;
    releaseTopic?.();
    releaseTopic = undefined;
  };
}

/** Also asks these relays for profiles, until released. */
export function wantProfileRelayHints(relays: readonly string[]): Release {
  const urls = normalizeRelayList(relays);
  if (urls.some((url) => !hints.has(url))) {
    hintGeneration++;
    forceSyncTopic(TOPIC);
  }
  for (const url of urls) countUp(hints, url);
  return () => {
    for (const url of urls.splice(0)) countDown(hints, url);
  };
}

/** The hinted relays that `nostr` doesn't ask for profiles anyway. */
export function profileRelayHints(nostr: Pick<RelayPool, 'routeOf'>): readonly RelayUrl[] {
  const own = new Set(nostr.routeOf([{ kinds: [0] }]));
  return [...hints.keys()].filter((url) => !own.has(url)).slice(0, MAX_HINT_RELAYS);
}

/** Somebody is looking at this profile, so what the relays have now is fetched, however fresh ours is. */
export function lookUpAgain(pubkey: string): void {
  freshness.delete(pubkey);
  forceSyncTopic(TOPIC);
}

/** Puts a profile into the query cache, unless a newer one is there. */
export function seedAuthorProfile(queryClient: QueryClient, pubkey: string, event: Rumor): void {
  if (isUserBlocked(pubkey)) return;
  const known = queryClient.getQueryData<AuthorProfile>(authorQueryKey(pubkey))?.event;
  if (!known || known.created_at < event.created_at) {
    queryClient.setQueryData<AuthorProfile>(authorQueryKey(pubkey), parseAuthorEvent(event));
  }
  markProfileSettled(pubkey);
}

/** Whether this device has ever asked the relays for the profile. */
export async function wasLookedUp(pubkey: string): Promise<boolean> {
  await freshness.ready();
  return lastLookupMs(pubkey) !== undefined;
}

export function resetProfileFreshness(): void {
  lookups.clear();
  resetProfilesPending();
}

async function syncProfiles({ signal }: SyncRun): Promise<void> {
  if (!source || wanted.size === 0) return;
  await freshness.ready();
  await sleep(GATHER_MS, signal);
  // A screen that was still being drawn has more people by now.
  while (!signal.aborted && (await lookUpWanted(source, signal)));
}

/** Whether there was anybody to ask the relays for. */
async function lookUpWanted({ nostr, queryClient }: ProfileSource, signal: AbortSignal): Promise<boolean> {
  const store = await getEventStore();
  const authors = [...wanted.keys()];
  // Thousands read at once would hold up the page.
  for (const some of chunksOf(authors, AUTHORS_A_REQUEST)) {
    for (const [pubkey, event] of newestByAuthor(await store.query([{ kinds: [0], authors: some }]))) {
      lookups.set(pubkey, { ...lookupOf(pubkey), isFound: true });
      seedAuthorProfile(queryClient, pubkey, event);
    }
  }
  const asked = authors.filter((pubkey) => isStale(pubkey, MISSING_FRESH_MS));
  if (asked.length === 0 || signal.aborted) return false;

  const startMs = performance.now();
  const generation = hintGeneration;
  const answers = new Map<string, Rumor>();
  await requestProfiles(nostr, asked, signal, (event) => {
    const known = answers.get(event.pubkey);
    if (known && known.created_at >= event.created_at) return;
    answers.set(event.pubkey, event);
    // Shown at once: another relay may never answer.
    seedAuthorProfile(queryClient, event.pubkey, event);
  });
  perfSample(
    signal.aborted ? 'profiles.run (torn down)' : 'profiles.run',
    performance.now() - startMs,
    asked.length,
    'pubkeys',
  );
  for (const [pubkey, event] of answers) {
    store.event(event).catch(() => {}); // The next start asks for it again.
    freshness.set(pubkey, deviceMs());
    lookups.set(pubkey, { isFound: true, misses: 0, hintGeneration: generation });
  }
  // Who was cut off in the middle has not heard everyone.
  if (signal.aborted) return false;
  for (const pubkey of asked.filter((key) => !answers.has(key))) {
    const known = lookupOf(pubkey);
    freshness.set(pubkey, deviceMs());
    lookups.set(pubkey, { ...known, misses: known.misses + 1, hintGeneration: generation });
    markProfileSettled(pubkey);
  }
  return true;
}

/** From the account's relays person by person, which the pool merges, and from hinted ones in large requests. */
async function requestProfiles(
  nostr: RelayPool,
  pubkeys: readonly string[],
  signal: AbortSignal,
  onProfile: (event: Rumor) => void,
): Promise<void> {
  const done = new AbortController();
  const limited = AbortSignal.any([signal, done.signal, AbortSignal.timeout(REQUEST_TIMEOUT_MS)]);
  const ask = async (relays: Pick<RelayClient, 'query'>, authors: readonly string[]) => {
    const filter: NostrFilter = { kinds: [0], authors, limit: authors.length };
    const events = await relays.query([filter], { signal: limited }).catch(() => []);
    for (const event of events) onProfile(event);
  };
  const chunks = chunksOf(pubkeys, AUTHORS_A_REQUEST);
  const hinted = profileRelayHints(nostr).map((url) => nostr.relay(url));
  const hintedAnswers = Promise.all(hinted.flatMap((relay) => chunks.map((authors) => ask(relay, authors))));
  await Promise.all(pubkeys.map((pubkey) => ask(nostr, [pubkey])));
  await Promise.race([hintedAnswers, sleep(HINT_PATIENCE_MS, limited)]);
  done.abort();
}

/** A new want runs the job at once for these. Who has no profile is worth it less and less often. */
function isWorthForcing(pubkey: string): boolean {
  const { misses } = lookupOf(pubkey);
  return isStale(pubkey, Math.min(MISSING_FRESH_MS * 2 ** (Math.max(1, misses) - 1), MAX_MISSING_FRESH_MS));
}

function isStale(pubkey: string, missingFreshMs: number): boolean {
  const lastMs = lastLookupMs(pubkey);
  const lookup = lookupOf(pubkey);
  if (lastMs === undefined || (!lookup.isFound && lookup.hintGeneration !== hintGeneration)) return true;
  return deviceMs() - lastMs > (lookup.isFound ? FOUND_FRESH_MS : missingFreshMs);
}

/** A lookup ahead of the clock is from before the clock was set back. */
function lastLookupMs(pubkey: string): number | undefined {
  const ms = freshness.get(pubkey);
  return ms !== undefined && ms <= deviceMs() ? ms : undefined;
}

const lookupOf = (pubkey: string): Lookup => lookups.get(pubkey) ?? NEVER;

function newestByAuthor(events: readonly Rumor[]): Map<string, Rumor> {
  const newest = new Map<string, Rumor>();
  for (const event of events) {
    const known = newest.get(event.pubkey);
    if (!known || known.created_at < event.created_at) newest.set(event.pubkey, event);
  }
  return newest;
}

function countUp<Key>(counts: Map<Key, number>, key: Key): void {
  counts.set(key, (counts.get(key) ?? 0) + 1);
}

function countDown<Key>(counts: Map<Key, number>, key: Key): void {
  const count = (counts.get(key) ?? 0) - 1;
  if (count > 0) counts.set(key, count);
  else counts.delete(key);
}
