// The communities and users that this deployment's operator has blocked. Every rendered row checks it, so it is kept in
// memory; features refresh it before they start or join something.
import { BoundedMap } from '../bounded-map.ts';
import { deviceMs } from '../clock.ts';
import { getBuildConfig, getBuildList, parsePubkeyCsv } from '../config/build-config.ts';
import { BLOCKLIST_AUTHOR } from '../config/deployment.ts';
import { normalizeRelayList } from '../config/relay-url.ts';
import { CONFIGURED_RELAYS } from '../config/relays.ts';
import type { NostrEvent, NostrFilter } from '../contracts/events.ts';
import { isHex64, parsePubkey, type Pubkey } from '../contracts/ids.ts';
import type { RelayPool } from '../contracts/relay.ts';
import type { Release } from '../contracts/release.ts';
import { BLOCKLIST_KV_KEY } from '../names/kv-prefixes.ts';
import { Listeners } from '../listeners.ts';
import { getLocalDb } from '../store/local-db.ts';
import {
  BLOCKLIST_KIND,
  type BlocklistEntry,
  blocklistHash,
  parseBlocklistEntry,
  replacesEntry,
} from './blocklist-entry.ts';

type Relays = Pick<RelayPool, 'group'>;

const REFRESH_MS = 600_000;
const REQUEST_TIMEOUT_MS = 8_000;
const MAX_ENTRIES = 1000;
const MAX_USER_ENTRIES = 10;

/** By hash, with the signed event of each entry. */
const entries = new Map<string, { readonly entry: BlocklistEntry; readonly event: NostrEvent }>();
let blockedUserHashes = new Set<string>();
let revision = 0;
const changes = new Listeners();

const userHashes = new BoundedMap<string, string>(50_000);
const seen = new Set<Pubkey>();
const sightings = new Listeners<[pubkey: Pubkey]>();

let loading: Promise<void> | undefined;
let refreshing: Promise<void> | undefined;
let refreshedMs = -Infinity;
const lookedUpMs = new Map<string, number>();

/** Fetches the whole list from the relays, at most every ten minutes unless forced. Never rejects. */
export function refreshBlocklist(pool: Relays, { force = false } = {}): Promise<void> {
  if (blocklistAuthors().length === 0) return Promise.resolve();
  if (refreshing) return refreshing;
  if (!force && isRecent(refreshedMs)) return loadStoredBlocklist();
  refreshing = fetchEntries(pool, { limit: MAX_ENTRIES })
    .then(() => {
      refreshedMs = deviceMs();
    })
    .catch(() => {}) // The current list stays, and the next call retries.
    .finally(() => {
      refreshing = undefined;
    });
  return refreshing;
}

/** Fetches one user's entry, at most every ten minutes. Never rejects. */
export async function checkUserBlocklist(pool: Relays, pubkey: string): Promise<void> {
  const lastMs = lookedUpMs.get(pubkey) ?? -Infinity;
  if (blocklistAuthors().length === 0 || !isHex64(pubkey) || isRecent(lastMs)) return;
  lookedUpMs.set(pubkey, deviceMs());
  try {
    await fetchEntries(pool, { '#d': [userHash(pubkey)], limit: MAX_USER_ENTRIES });
  } catch {
    lookedUpMs.delete(pubkey);
  }
}

export function isCommunityBlocked(communityId: string): boolean {
  if (entries.size === 0 || !isHex64(communityId.toLowerCase())) return false;
  const entry = entries.get(blocklistHash(communityId))?.entry;
  return entry?.scope === 'community' && entry.status === 'blocked';
}

/** The first match of a blocked user notifies `onBlockedUserSeen`, whose listeners purge that user's data. */
export function isUserBlocked(pubkey: string): boolean {
  if (blockedUserHashes.size === 0) return false;
  const blocked = parsePubkey(pubkey);
  if (!blocked || !blockedUserHashes.has(userHash(blocked))) return false;
  if (!seen.has(blocked)) {
    seen.add(blocked);
    queueMicrotask(() => sightings.notify(blocked));
  }
  return true;
}

export const onBlocklistChange = (listener: () => void): Release => changes.subscribe(listener);
/** Increases with every change. */
export const blocklistRevision = (): number => revision;

export const onBlockedUserSeen = (listener: (pubkey: Pubkey) => void): Release => sightings.subscribe(listener);
export const blockedUsersSeen = (): Pubkey[] => [...seen];

/** An empty setting switches the blocklist off. */
export const blocklistAuthors = (): readonly Pubkey[] =>
  parsePubkeyCsv(getBuildConfig('BLOCKLIST_AUTHORS') ?? BLOCKLIST_AUTHOR);

/** A time in the future means that the clock has been set back since, so it doesn't count as recent. */
const isRecent = (ms: number) => ms <= deviceMs() && deviceMs() - ms < REFRESH_MS;

async function fetchEntries(pool: Relays, fields: NostrFilter): Promise<void> {
  await loadStoredBlocklist();
  const filter = { kinds: [BLOCKLIST_KIND], authors: blocklistAuthors(), ...fields };
  const relays = pool.group(normalizeRelayList([...getBuildList('BLOCKLIST_RELAYS'), ...CONFIGURED_RELAYS]));
  const events = await relays.query([filter], { signal: AbortSignal.timeout(REQUEST_TIMEOUT_MS) });
  if (!merge(events)) return;
  const kept = [...entries.values()].map(({ event }) => event);
  // If saving fails, the next start fetches the list again.
  await getLocalDb()
    .kv.set(BLOCKLIST_KV_KEY, kept)
    .catch(() => {});
}

/**
 * Reads the list stored on this device. Never rejects. Workers don't know the deployment's settings and must pass
 * `authors`.
 */
export const loadStoredBlocklist = (authors = blocklistAuthors()): Promise<void> => (loading ??= readStored(authors));

async function readStored(authors: readonly Pubkey[]): Promise<void> {
  try {
    const events = await getLocalDb().kv.get(BLOCKLIST_KV_KEY);
    if (Array.isArray(events)) merge(events as NostrEvent[], authors);
  } catch {
    // The list is also fetched from the relays.
  }
}

/** Adds the entries that are newer than the known ones. Returns whether anything changed. */
function merge(events: readonly NostrEvent[], authors = blocklistAuthors()): boolean {
  let changed = false;
  for (const event of events) {
    const entry = parseBlocklistEntry(event, authors);
    const old = entry && entries.get(entry.hash)?.entry;
    if (!entry || (old && !replacesEntry(entry, old))) continue;
    entries.set(entry.hash, { entry, event });
    changed = true;
  }
  if (!changed) return false;
  blockedUserHashes = new Set(
    [...entries.values()].flatMap(({ entry }) =>
      entry.scope === 'user' && entry.status === 'blocked' ? [entry.hash] : [],
    ),
  );
  for (const pubkey of seen) if (!blockedUserHashes.has(userHash(pubkey))) seen.delete(pubkey);
  revision++;
  changes.notify();
  return true;
}

const userHash = (pubkey: string): string => userHashes.recall(pubkey, () => blocklistHash(pubkey, 'user'));
