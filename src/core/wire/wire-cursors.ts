// How far each relay has been read. It belongs to the device, whoever is signed in, and outlives the page. Each tab goes by
// what it has read itself, since another one may follow other communities.
import { nowSeconds } from '../clock.ts';
import type { RelayUrl } from '../contracts/ids.ts';
import { WIRE_BOOT_PREFIX, WIRE_CURSOR_PREFIX } from '../names/kv-prefixes.ts';
import { KvPrefixMap } from '../store/kv-prefix-map.ts';
import type { BootRecord } from './types.ts';

/** Less than the time by which rounds overlap. */
const CLOCK_TOLERANCE_SECS = 5;
/** For a relay that was read while the clock ran ahead: nobody knows when that was. */
const LONG_AGO_SECS = 1;

const cursors = new KvPrefixMap<unknown>({ prefix: WIRE_CURSOR_PREFIX, hearsOtherTabs: false });
export const wireBootRecords = new KvPrefixMap<BootRecord>({ prefix: WIRE_BOOT_PREFIX, hearsOtherTabs: false });

/** Resolves when the stored values are known; before that every relay looks like a new one. */
export async function wireCursorsReady(): Promise<void> {
  await Promise.all([cursors.ready(), wireBootRecords.ready()]);
}

/** The date of the newest event up to which the relay has sent everything, in unix seconds. */
export function readWireCursor(relay: RelayUrl): number | undefined {
  const secs = cursors.get(relay);
  if (typeof secs !== 'number' || !Number.isFinite(secs) || secs <= 0) return undefined;
  return secs > nowSeconds() + CLOCK_TOLERANCE_SECS ? LONG_AGO_SECS : secs;
}

/** Only forward, and never beyond now: events can be dated ahead. */
export function advanceWireCursor(relay: RelayUrl, createdAt: number): void {
  const next = Math.min(createdAt, nowSeconds());
  if (next > (readWireCursor(relay) ?? 0)) cursors.set(relay, next);
}
