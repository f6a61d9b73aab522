// Communities that somebody has joined and that the published list doesn't hold yet. They are shown as joined, survive
// a reload, and are given up after a week or 25 attempts. There is one account at a time.
import { deviceMs } from '#src/core/clock.ts';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import type { Release } from '#src/core/contracts/release.ts';
import { registerExitReset } from '#src/core/exit-resets.ts';
import { pendingJoinsKey } from '#src/core/names/kv-prefixes.ts';
import { Listeners } from '#src/core/store/listeners.ts';
import { parseEntry } from './parse-list.ts';
import { readSealed, writeSealed } from './sealed-values.ts';
import type { CommunityListEntry, PendingJoinEntry } from './types.ts';

const MAX_AGE_MS = 604_800_000;
const MAX_ATTEMPTS = 25;
const NONE: readonly PendingJoinEntry[] = [];

interface ViewerJoins {
  readonly viewer: Pubkey;
  /** Another array after every change. */
  pending: readonly PendingJoinEntry[];
  /** Over and done with, whatever the device still keeps. */
  readonly settled: Set<string>;
  readonly attempted: Set<string>;
  expired: readonly CommunityListEntry[];
  loading?: Promise<void>;
}

let joins: ViewerJoins | undefined;
const listeners = new Listeners();

export const subscribePendingJoins = (listener: () => void): Release => listeners.subscribe(listener);

export const pendingJoinsOf = (viewer: Pubkey | undefined): readonly PendingJoinEntry[] =>
  (joins?.viewer === viewer && joins?.pending) || NONE;

export const getPendingJoin = (viewer: Pubkey, communityId: string): PendingJoinEntry | undefined =>
  pendingJoinsOf(viewer).find(({ community_id }) => community_id === communityId);

export const isPendingJoin = (viewer: Pubkey, communityId: string): boolean =>
  getPendingJoin(viewer, communityId) !== undefined;

/** Completes when the lookups above know what the device keeps. */
export function loadPendingJoins(viewer: Pubkey): Promise<void> {
  const own = joinsOf(viewer);
  // The next call tries again, and until one succeeds nothing is written over what the device keeps.
  own.loading ??= load(own).catch(() => void (own.loading = undefined));
  return own.loading;
}

export async function addPendingJoin(viewer: Pubkey, entry: CommunityListEntry): Promise<void> {
  const own = joinsOf(viewer);
  own.settled.delete(entry.community_id);
  const added = { ...entry, pending_first_seen: deviceMs(), pending_attempts: 0 };
  change(own, [...without(own, entry.community_id), added]);
  await loadPendingJoins(viewer);
  await save(own);
}

/** The join has succeeded, or never will. */
export async function dropPendingJoin(viewer: Pubkey, communityId: string): Promise<void> {
  if (joins && joins.viewer !== viewer) return;
  const own = joinsOf(viewer);
  own.settled.add(communityId);
  change(own, without(own, communityId));
  await loadPendingJoins(viewer);
  await save(own);
}

/** True when that was the last attempt: the join is given up then. */
export async function countPendingJoinAttempt(viewer: Pubkey, communityId: string): Promise<boolean> {
  const join = getPendingJoin(viewer, communityId);
  if (!join) return false;
  const counted = { ...join, pending_attempts: join.pending_attempts + 1 };
  if (isHopeless(counted)) {
    await dropPendingJoin(viewer, communityId);
    return true;
  }
  const own = joinsOf(viewer);
  change(own, [...without(own, communityId), counted]);
  await save(own);
  return false;
}

/** Whether `takeExpiredPendingJoins` has something to tell. */
export const hasExpiredPendingJoins = (viewer: Pubkey | undefined): boolean =>
  joins !== undefined && joins.viewer === viewer && joins.expired.length > 0;

/** The joins that were given up while they were loaded. They are told once. */
export function takeExpiredPendingJoins(viewer: Pubkey): readonly CommunityListEntry[] {
  if (joins?.viewer !== viewer) return NONE;
  const { expired } = joins;
  joins.expired = NONE;
  return expired;
}

/** False while somebody else is at it. */
export function claimJoinAttempt(viewer: Pubkey, communityId: string): boolean {
  const { attempted } = joinsOf(viewer);
  if (attempted.has(communityId)) return false;
  attempted.add(communityId);
  return true;
}

export function releaseJoinAttempt(viewer: Pubkey, communityId: string): void {
  if (joins?.viewer === viewer) joins.attempted.delete(communityId);
}

export function resetPendingJoins(): void {
  joins = undefined;
  listeners.notify();
}

/** Another account's joins are forgotten; the device keeps them. */
function joinsOf(viewer: Pubkey): ViewerJoins {
  if (joins?.viewer !== viewer) {
    registerExitReset('pending joins', resetPendingJoins);
    joins = { viewer, pending: NONE, settled: new Set(), attempted: new Set(), expired: NONE };
  }
  return joins;
}

const without = ({ pending }: ViewerJoins, communityId: string): PendingJoinEntry[] =>
  pending.filter(({ community_id }) => community_id !== communityId);

function change(own: ViewerJoins, pending: readonly PendingJoinEntry[]): void {
  own.pending = pending;
  if (own === joins) listeners.notify();
}

async function load(own: ViewerJoins): Promise<void> {
  const stored = await readSealed(pendingJoinsKey(own.viewer));
  const known = new Set([...own.settled, ...own.pending.map(({ community_id }) => community_id)]);
  const kept = (Array.isArray(stored) ? stored : []).flatMap(parsePendingJoin);
  const found = kept.filter(({ community_id }) => !known.has(community_id));
  own.expired = found.filter(isHopeless);
  for (const { community_id } of own.expired) own.settled.add(community_id);
  change(own, [...found.filter((join) => !isHopeless(join)), ...own.pending]);
  if (found.length > 0) await save(own); // also when first seen at an impossible time
}

function parsePendingJoin(value: unknown): PendingJoinEntry[] {
  try {
    const entry = parseEntry(value);
    const { pending_attempts: attempts, pending_first_seen: firstSeen } = entry;
    const isSeen = typeof firstSeen === 'number' && firstSeen <= deviceMs();
    return [
      {
        ...entry,
        pending_first_seen: isSeen ? firstSeen : deviceMs(),
        pending_attempts: typeof attempts === 'number' && attempts >= 0 ? attempts : 0,
      },
    ];
  } catch {
    return []; // Without its keys there is nothing to join with.
  }
}

const isHopeless = ({ pending_attempts, pending_first_seen }: PendingJoinEntry): boolean =>
  deviceMs() - pending_first_seen > MAX_AGE_MS || pending_attempts >= MAX_ATTEMPTS;

/** What the device fails to keep is still there until the page goes. */
async function save(own: ViewerJoins): Promise<void> {
  if (own === joins && own.loading) await writeSealed(pendingJoinsKey(own.viewer), own.pending).catch(() => {});
}
