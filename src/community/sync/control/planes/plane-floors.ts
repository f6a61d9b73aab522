// Remembers up to when each relay has returned all control entries of a community. Later reads only request newer ones,
// except for a complete read every few hours.
import { deviceMs } from '#src/core/clock.ts';
import type { RelayUrl } from '#src/core/contracts/ids.ts';
import { controlReadName } from '#src/core/names/kv-prefixes.ts';
import { type ReadAnswer, ReadPositions } from '#src/core/relay/read-positions.ts';
import type { Community } from '#src/community/protocol/types.ts';
import { controlScopeNames, type ReadCommunity } from './plane-scope.ts';

interface PlaneFloor {
  /** When everything was last read, in milliseconds of device time. */
  readonly fullAt: number;
  /** When the last read started, in seconds of relay time. */
  readonly readAt: number;
  /** The number of control entries that the relay had when everything was last read. */
  readonly count?: number | undefined;
}

export interface ControlRead {
  readonly isWhole: boolean;
  readonly isTruncated: boolean;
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

const floors = new ReadPositions<PlaneFloor>({ nameOf: controlReadName, newestOf: ({ readAt }) => readAt });

/** The time up to which everything has been read, in seconds. `undefined` if a complete read is due. */
export async function controlAnchor(scope: string): Promise<number | undefined> {
  const { fullAt = -Infinity, readAt } = (await floors.load(scope)) ?? {};
  const ageMs = deviceMs() - fullAt;
  return ageMs >= 0 && ageMs < FULL_READ_INTERVAL_MS ? readAt : undefined;
}

export async function noteControlRead(
  scope: string,
  answer: ReadAnswer,
  { count, isTruncated, isWhole, startedSecs: readAt }: ControlRead,
): Promise<void> {
  await floors.advance(scope, answer, (known) => {
    if (isTruncated) return isWhole ? undefined : known;
    return isWhole ? { fullAt: deviceMs(), readAt, count } : known && { ...known, readAt };
  });
}

/** The relays that had clearly fewer control entries than another one when they were last read completely. */
export async function relaysWithFewEntries(community: ReadCommunity): Promise<RelayUrl[]> {
  const known = await Promise.all(controlScopeNames(community).map((scope) => floors.load(scope)));
  const counts = known.map((floor) => floor?.count);
  const most = Math.max(0, ...counts.filter((count) => count !== undefined));
  return community.relays.filter((_, index) => (counts[index] ?? Infinity) < most * MIN_SHARE);
}

/** Makes the next read of each relay a complete one. */
export async function forgetControlFloors(community: ReadCommunity): Promise<void> {
  await Promise.all(controlScopeNames(community).map((scope) => floors.change(scope, () => undefined)));
}

/** The relays that need a complete read, and the `n` others that were queried the longest time ago. */
export async function planeSweepRelays(community: Community, n: number): Promise<RelayUrl[]> {
  const anchors = await Promise.all(controlScopeNames(community).map(controlAnchor));
  const relays = community.relays.map((relay, index) => ({ relay, anchor: anchors[index] }));
  const oldest = relays
    .flatMap(({ anchor, relay }) => (anchor === undefined ? [] : [{ anchor, relay }]))
    .toSorted((a, b) => a.anchor - b.anchor || (a.relay < b.relay ? -1 : 1));
  return [...relays.filter(({ anchor }) => anchor === undefined), ...oldest.slice(0, n)].map(({ relay }) => relay);
}
