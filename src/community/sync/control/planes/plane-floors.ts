// Remembers up to when each relay has returned all control entries of a community. Later reads only request newer ones,
// except for a complete read every few hours.
import { deviceMs, nowSeconds } from '#src/core/clock.ts';
import type { RelayUrl } from '#src/core/contracts/ids.ts';
import { PLANE_FLOORS } from '#src/core/names/kv-prefixes.ts';
import { readFolded, writeFolded } from '#src/core/store/fold-cache.ts';
import type { Community } from '#src/community/protocol/types.ts';
import { controlScopeNames, type ReadCommunity } from './plane-scope.ts';

interface PlaneFloor {
  /** When everything was last read, in milliseconds of device time. */
  readonly fullAt: number;
  /** Timestamp of the newest wrap, in seconds. */
  readonly newest: number;
  /** When the last read started, in seconds of relay time. */
  readonly readAt: number;
  /** The number of control entries that the relay had when everything was last read. */
  readonly count?: number | undefined;
}

export interface ControlRead {
  readonly isWhole: boolean;
  readonly isTruncated: boolean;
  readonly newest: number;
  readonly startedSecs: number;
  /** How many entries the relay returned. */
  readonly count: number;
}

/**
 * Relays normally differ a little: entries that were sent again are there twice, and others may have been added between
 * two reads.
 */
const MIN_SHARE = 0.9;
const FULL_READ_INTERVAL_MS = 21_600_000;
const SAVE_DELAY_MS = 2_000;
/** Tolerance for differing clocks. */
const AHEAD_SECS = 60;

let floors = new Map<string, PlaneFloor>();
let loading: Promise<void> | undefined;
let timer: ReturnType<typeof setTimeout> | undefined;

/** Resolves when the stored floors have been loaded. `controlAnchor` needs that. */
export const planeFloorsReady = (): Promise<void> => (loading ??= load());

/** The time up to which everything has been read, in seconds. `undefined` if a complete read is due. */
export function controlAnchor(scope: string): number | undefined {
  const floor = floors.get(scope);
  if (!floor || !isUsable(floor)) return undefined;
  // Ignores times in the future: wraps can be dated ahead, and the clock may have been ahead during a read.
  const latestSecs = nowSeconds() + AHEAD_SECS;
  return Math.max(...[0, floor.newest, floor.readAt].filter((secs) => secs <= latestSecs)) || undefined;
}

export function noteControlRead(
  scope: string,
  { count, isTruncated, isWhole, newest, startedSecs }: ControlRead,
): void {
  const known = floors.get(scope);
  if (isWhole && isTruncated) {
    floors.delete(scope);
  } else if (isWhole || known) {
    const fullAt = isWhole || !known ? deviceMs() : known.fullAt;
    floors.set(scope, {
      fullAt,
      newest: Math.max(newest, known?.newest ?? 0),
      readAt: startedSecs,
      count: isWhole ? count : known?.count,
    });
  }
  saveSoon();
}

/** The relays that had clearly fewer control entries than another one when they were last read completely. */
export async function relaysWithFewEntries(community: ReadCommunity): Promise<RelayUrl[]> {
  await planeFloorsReady();
  const counts = controlScopeNames(community).map((scope) => floors.get(scope)?.count);
  const most = Math.max(0, ...counts.filter((count) => count !== undefined));
  return community.relays.filter((_, index) => (counts[index] ?? Infinity) < most * MIN_SHARE);
}

/** Makes the next read of each relay a complete one. */
export async function forgetControlFloors(community: ReadCommunity): Promise<void> {
  await planeFloorsReady();
  for (const scope of controlScopeNames(community)) floors.delete(scope);
  saveSoon();
}

/** The relays that need a complete read, and the `n` others that were queried the longest time ago. */
export async function planeSweepRelays(community: Community, n: number): Promise<RelayUrl[]> {
  await planeFloorsReady();
  const scopes = controlScopeNames(community);
  const relays = community.relays.map((relay, index) => ({ relay, anchor: controlAnchor(scopes[index] ?? '') }));
  const oldest = relays
    .flatMap(({ anchor, relay }) => (anchor === undefined ? [] : [{ anchor, relay }]))
    .toSorted((a, b) => a.anchor - b.anchor || (a.relay < b.relay ? -1 : 1));
  return [...relays.filter(({ anchor }) => anchor === undefined), ...oldest.slice(0, n)].map(({ relay }) => relay);
}

export function resetPlaneFloors(): void {
  clearTimeout(timer);
  timer = undefined;
  floors = new Map();
  loading = undefined;
}

async function load(): Promise<void> {
  const current = floors;
  const stored = await readFolded<unknown>(PLANE_FLOORS);
  if (!(stored instanceof Map)) return;
  for (const [scope, floor] of stored as ReadonlyMap<string, PlaneFloor>) {
    if (isUsable(floor) && !current.has(scope)) current.set(scope, floor);
  }
}

function isUsable(floor: PlaneFloor | null): boolean {
  const { fullAt, newest, readAt } = floor ?? {};
  if (![fullAt, newest, readAt].every(Number.isFinite)) return false;
  const ageMs = deviceMs() - (fullAt ?? 0);
  return ageMs >= 0 && ageMs < FULL_READ_INTERVAL_MS;
}

function saveSoon(): void {
  timer ??= setTimeout(() => {
    timer = undefined;
    void writeFolded(PLANE_FLOORS, new Map(floors));
  }, SAVE_DELAY_MS);
}
