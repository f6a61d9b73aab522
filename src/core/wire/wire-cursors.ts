// How far each account has read each relay, also across page loads. Each tab relies on what it has read itself, since
// other tabs may follow other communities.
import { nowSeconds } from '../clock.ts';
import { getActivePubkey } from '../config/active-account.ts';
import type { NostrFilter } from '../contracts/events.ts';
import type { RelayUrl } from '../contracts/ids.ts';
import { WIRE_BOOT_PREFIX, WIRE_CURSOR_PREFIX, WIRE_HIDDEN_PREFIX } from '../names/kv-prefixes.ts';
import { withoutBounds } from '../relay/filter-limit.ts';
import { KvPrefixMap } from '../store/kv-prefix-map.ts';
import { isDatabaseLost } from '../store/new-database.ts';
import type { BootRecord } from './types.ts';

/** Less than the overlap of two rounds. */
const CLOCK_TOLERANCE_SECS = 5;
/** For a relay that was read while the clock ran ahead: the real time is unknown. */
const LONG_AGO_SECS = 1;

/**
 * Unix seconds by account and type of filter: features join the live subscription one after another, and what one has
 * read says nothing about the others. Older builds stored a single number.
 */
type StoredCursor = Readonly<Record<string, unknown>> | number;

const cursors = new KvPrefixMap<StoredCursor>({ prefix: WIRE_CURSOR_PREFIX, hearsOtherTabs: false });
export const wireBootRecords = new KvPrefixMap<BootRecord>({ prefix: WIRE_BOOT_PREFIX, hearsOtherTabs: false });

/** Without effect once the database was lost, because the next page then has to read everything again. */
export function storeBootRecord(relay: RelayUrl, record: BootRecord): void {
  if (!isDatabaseLost()) wireBootRecords.set(relay, record);
}

/** Unix seconds by stream. */
type HiddenStreams = Readonly<Record<string, number>>;
const hidden = new KvPrefixMap<HiddenStreams>({ prefix: WIRE_HIDDEN_PREFIX, hearsOtherTabs: false });
const hiddenKey = (relay: RelayUrl): string => `${relay} ${getActivePubkey()}`;

/** Resolves when the stored values are loaded. Before that every relay seems to be new. */
export async function wireCursorsReady(): Promise<void> {
  await Promise.all([cursors.ready(), wireBootRecords.ready(), hidden.ready()]);
}

/**
 * Up to when the relay has sent everything that matches such a filter: the timestamp of the newest event, in Unix
 * seconds.
 */
export function readWireCursor(relay: RelayUrl, filter: NostrFilter): number | undefined {
  const stored = storedCursor(relay);
  const secs = stored[sortOf(filter)] ?? stored[ANY_SORT];
  if (typeof secs !== 'number' || !Number.isFinite(secs) || secs <= 0) return undefined;
  return secs > nowSeconds() + CLOCK_TOLERANCE_SECS ? LONG_AGO_SECS : secs;
}

/** Moves only forward, and never beyond now, because timestamps can be in the future. */
export function advanceWireCursor(relay: RelayUrl, filters: readonly NostrFilter[], createdAt: number): void {
  const next = Math.min(createdAt, nowSeconds());
  const behind = filters.filter((filter) => next > (readWireCursor(relay, filter) ?? 0));
  if (behind.length === 0) return;
  cursors.set(relay, { ...storedCursor(relay), ...Object.fromEntries(behind.map((filter) => [sortOf(filter), next])) });
}

/**
 * Streams whose logins the relay hadn't accepted, and since when each of them has to be read. All others share a cursor,
 * which moves on without them.
 */
export const hiddenStreams = (relay: RelayUrl): HiddenStreams => hidden.get(hiddenKey(relay)) ?? {};

/** Earlier times stay. */
export function noteHiddenStreams(relay: RelayUrl, pubkeys: readonly string[], sinceSecs: number): void {
  const known = hiddenStreams(relay);
  if (pubkeys.every((pubkey) => known[pubkey] !== undefined)) return;
  const added = Object.fromEntries(pubkeys.map((pubkey) => [pubkey, sinceSecs]));
  void hidden.update(hiddenKey(relay), (stored) => ({ ...added, ...stored }));
}

export function forgetHiddenStreams(relay: RelayUrl, read: readonly string[]): void {
  const known = hiddenStreams(relay);
  if (!read.some((pubkey) => known[pubkey] !== undefined)) return;
  const gone = new Set(read);
  void hidden.update(hiddenKey(relay), (stored = {}) => {
    const rest = Object.entries(stored).filter(([pubkey]) => !gone.has(pubkey));
    return rest.length > 0 ? Object.fromEntries(rest) : undefined;
  });
}

const ANY_SORT = '';

function storedCursor(relay: RelayUrl): Readonly<Record<string, unknown>> {
  const stored = cursors.get(relay);
  return typeof stored === 'object' ? stored : { [ANY_SORT]: stored };
}

/** The type of a filter: the account, the kinds, and the names of its other fields without their values. */
function sortOf(filter: NostrFilter): string {
  const { kinds = [], ...named } = withoutBounds(filter);
  return [getActivePubkey(), ...kinds, ...Object.keys(named).toSorted()].join();
}
