// How far each account has read each relay. It outlives the page. Each tab goes by what it has read itself, since another
// one may follow other communities.
import { nowSeconds } from '../clock.ts';
import { getActivePubkey } from '../config/active-account.ts';
import type { NostrFilter } from '../contracts/events.ts';
import type { RelayUrl } from '../contracts/ids.ts';
import { WIRE_BOOT_PREFIX, WIRE_CURSOR_PREFIX } from '../names/kv-prefixes.ts';
import { withoutBounds } from '../relay/filter-limit.ts';
import { KvPrefixMap } from '../store/kv-prefix-map.ts';
import type { BootRecord } from './types.ts';

/** Less than the time by which rounds overlap. */
const CLOCK_TOLERANCE_SECS = 5;
/** For a relay that was read while the clock ran ahead: nobody knows when that was. */
const LONG_AGO_SECS = 1;

/**
 * Unix seconds by account and sort of filter: features join the live subscription one after another, and what one has read
 * says nothing of the others. Older builds stored a single number.
 */
type StoredCursor = Readonly<Record<string, unknown>> | number;

const cursors = new KvPrefixMap<StoredCursor>({ prefix: WIRE_CURSOR_PREFIX, hearsOtherTabs: false });
export const wireBootRecords = new KvPrefixMap<BootRecord>({ prefix: WIRE_BOOT_PREFIX, hearsOtherTabs: false });

/** Resolves when the stored values are known; before that every relay looks like a new one. */
export async function wireCursorsReady(): Promise<void> {
  await Promise.all([cursors.ready(), wireBootRecords.ready()]);
}

/** The date of the newest event up to which the relay has sent everything that such a filter asks for, in unix seconds. */
export function readWireCursor(relay: RelayUrl, filter: NostrFilter): number | undefined {
  const stored = storedCursor(relay);
  const secs = stored[sortOf(filter)] ?? stored[ANY_SORT];
  if (typeof secs !== 'number' || !Number.isFinite(secs) || secs <= 0) return undefined;
  return secs > nowSeconds() + CLOCK_TOLERANCE_SECS ? LONG_AGO_SECS : secs;
}

/** Only forward, and never beyond now: events can be dated ahead. */
export function advanceWireCursor(relay: RelayUrl, filters: readonly NostrFilter[], createdAt: number): void {
  const next = Math.min(createdAt, nowSeconds());
  const behind = filters.filter((filter) => next > (readWireCursor(relay, filter) ?? 0));
  if (behind.length === 0) return;
  cursors.set(relay, { ...storedCursor(relay), ...Object.fromEntries(behind.map((filter) => [sortOf(filter), next])) });
}

const ANY_SORT = '';

function storedCursor(relay: RelayUrl): Readonly<Record<string, unknown>> {
  const stored = cursors.get(relay);
  return typeof stored === 'object' ? stored : { [ANY_SORT]: stored };
}

/** Who asks, for which kinds, and what else the filter names, but not whom or which. */
function sortOf(filter: NostrFilter): string {
  const { kinds = [], ...named } = withoutBounds(filter);
  return [getActivePubkey(), ...kinds, ...Object.keys(named).toSorted()].join();
}
