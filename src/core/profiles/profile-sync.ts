// Keeps the profiles of all users on the screen up to date, with one shared job.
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
import { onRelaySocketOpen } from '../relay/relay-pool.ts';
import { getEventStore } from '../store/event-store.ts';
import { KvPrefixMap } from '../store/kv-prefix-map.ts';
import { forceSyncTopic, registerSyncTopic, restartSyncTopic, wantSyncTopic } from '../sync/sync-scheduler.ts';
import type { SyncRun } from '../sync/types.ts';
import { type AuthorProfile, authorQueryKey, parseAuthorEvent } from './author-profile.ts';
import { markProfileSettled, resetProfilesPending } from './profile-pending.ts';

interface ProfileSource {
  readonly nostr: RelayPool;
  readonly queryClient: QueryClient;
}

/** The result of looking up a user since the page was opened. */
interface Lookup {
  readonly isFound: boolean;
  /** Lookups in a row that found nothing. */
  readonly misses: number;
  /** The `hintGeneration` at the time of the lookup. */
  readonly hintGeneration: number;
}

const TOPIC = 'profiles';
const FOUND_FRESH_MS = 900_000;
const MISSING_FRESH_MS = 60_000;
const MAX_MISSING_FRESH_MS = 1_800_000;
const MAX_HINT_RELAYS = 6;
const AUTHORS_A_REQUEST = 50;
/** Short, since no user is requested twice in a row and newly shown users shouldn't stay nameless for long. */
const PAUSE_MS = 250;
const LONGEST_HOLD_MS = 30_000;
/** While a list is being rendered, its users are requested one after another. */
const GATHER_MS = 50;
const REQUEST_TIMEOUT_MS = 15_000;
/** How much longer than the account's relays the hinted relays may take. Profiles requested meanwhile wait as long. */
const HINT_PATIENCE_MS = 3_000;

const NEVER: Lookup = { isFound: false, misses: 0, hintGeneration: 0 };

/** By public key, the number of components that need the profile. */
const wanted = new Map<string, number>();
const hints = new Map<RelayUrl, number>();
/** Increases with each new hint relay, because it may know profiles that the others lack. */
let hintGeneration = 0;
const lookups = new BoundedMap<string, Lookup>(10_000);
/** When each profile was last looked up, including earlier visits. */
const freshness = new KvPrefixMap<number>({ prefix: PROFILE_FRESH_PREFIX });
let holds = 0;
let isHoldingBack = false;
let source: ProfileSource | undefined;
let releaseTopic: Release | undefined;

export function startProfiles(): Release {
  registerSyncTopic(TOPIC, { minIntervalMs: PAUSE_MS, staleAfterMs: 60_000, handler: syncProfiles });
  const releases = [registerExitReset('profiles', resetProfileFreshness), watchNetwork()];
  return () => {
    for (const release of releases) release();
  };
}

/**
 * Lookups without a network count as misses, which aren't repeated for a minute. So they are repeated when the device
 * comes online, and again when the first relay is reached, which can take some seconds.
 */
function watchNetwork(): Release {
  let stopWaiting: Release | undefined;
  const noteOnline = () => {
    stopWaiting?.();
    stopWaiting = onRelaySocketOpen(() => {
      stopWaiting?.();
      requestMissingAgain();
    });
    requestMissingAgain();
  };
  globalThis.window?.addEventListener('online', noteOnline);
  return () => {
    stopWaiting?.();
    globalThis.window?.removeEventListener('online', noteOnline);
  };
}

function requestMissingAgain(): void {
  for (const pubkey of wanted.keys()) if (!lookupOf(pubkey).isFound) freshness.delete(pubkey);
  restartSyncTopic(TOPIC);
}

/** Keeps these profiles up to date until released. They are written to the query cache. */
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

/** Also queries these relays for profiles, until released. */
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
  const routed = new Set(nostr.routeOf([{ kinds: [0] }]));
  return [...hints.keys()].filter((url) => !routed.has(url)).slice(0, MAX_HINT_RELAYS);
}

/**
 * Until then, profiles that the device has aren't looked up again. A member who was banned while the user was away could
 * otherwise put words on the screen with a new name, until the ban has arrived.
 */
export function holdKnownProfiles(until: Promise<unknown>): void {
  holds++;
  const release = () => {
    holds--;
    if (holds > 0 || !isHoldingBack) return;
    isHoldingBack = false;
    forceSyncTopic(TOPIC);
  };
  Promise.race([until, sleep(LONGEST_HOLD_MS)]).then(release, release);
}

/** For a profile that the user has opened: fetches it again, even if it was looked up recently. */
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

/** Whether this device has ever requested the profile from relays. */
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
  // A screen that was still being rendered has requested more profiles by now.
  while (!signal.aborted && (await lookUpWanted(source, signal)));
}

/** Returns whether any profiles had to be requested. */
async function lookUpWanted({ nostr, queryClient }: ProfileSource, signal: AbortSignal): Promise<boolean> {
  const store = await getEventStore();
  const authors = [...wanted.keys()];
  // Reading thousands in one go would block the page.
  for (const some of chunksOf(authors, AUTHORS_A_REQUEST)) {
    for (const [pubkey, event] of newestByAuthor(await store.query([{ kinds: [0], authors: some }]))) {
      lookups.set(pubkey, { ...lookupOf(pubkey), isFound: true });
      seedAuthorProfile(queryClient, pubkey, event);
    }
  }
  const stale = authors.filter((pubkey) => isStale(pubkey, MISSING_FRESH_MS));
  // Those that the user has opened have no date.
  const isKnown = (pubkey: string) => lookupOf(pubkey).isFound && lastLookupMs(pubkey) !== undefined;
  const asked = holds > 0 ? stale.filter((pubkey) => !isKnown(pubkey)) : stale;
  isHoldingBack ||= asked.length < stale.length;
  if (asked.length === 0 || signal.aborted) return false;

  const startMs = performance.now();
  const generation = hintGeneration;
  const answers = new Map<string, Rumor>();
  await requestProfiles(nostr, asked, signal, (event) => {
    const known = answers.get(event.pubkey);
    if (known && known.created_at >= event.created_at) return;
    answers.set(event.pubkey, event);
    // Shown immediately, because another relay may never answer.
    seedAuthorProfile(queryClient, event.pubkey, event);
  });
  perfSample(
    signal.aborted ? 'profiles.run (torn down)' : 'profiles.run',
    performance.now() - startMs,
    asked.length,
    'pubkeys',
  );
  for (const [pubkey, event] of answers) {
    store.event(event).catch(() => {}); // The next start requests it again.
    freshness.set(pubkey, deviceMs());
    lookups.set(pubkey, { isFound: true, misses: 0, hintGeneration: generation });
  }
  // An aborted lookup hasn't heard from every relay, so missing profiles don't count as such.
  if (signal.aborted) return false;
  for (const pubkey of asked.filter((key) => !answers.has(key))) {
    const known = lookupOf(pubkey);
    freshness.set(pubkey, deviceMs());
    lookups.set(pubkey, { ...known, misses: known.misses + 1, hintGeneration: generation });
    markProfileSettled(pubkey);
  }
  return true;
}

/**
 * Queries the account's relays by single user, which the pool merges into larger requests, and hinted relays in large
 * requests.
 */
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

/** Whether a newly wanted profile justifies running the job immediately. Missing profiles do so less and less often. */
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

/** A lookup in the future was recorded before the clock was set back, so it is ignored. */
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
