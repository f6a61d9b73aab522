// Joined communities that aren't in the published list yet. They are shown as joined, stored across reloads, and given
// up after a week or 25 attempts. Only holds the joins of one account at a time.
import { deviceMs } from '#src/core/clock.ts';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import type { Release } from '#src/core/contracts/release.ts';
import { registerExitReset } from '#src/core/exit-resets.ts';
import { pendingJoinsKey } from '#src/core/names/kv-prefixes.ts';
import { pendingJoinsLock } from '#src/core/names/locks.ts';
import { withTabLock } from '#src/core/publish/tab-locks.ts';
import { getLocalDb } from '#src/core/store/local-db.ts';
import { Listeners } from '#src/core/listeners.ts';
import { parseEntry } from './parse-list.ts';
import { readSealed, writeSealed } from './sealed-values.ts';
import type { CommunityListEntry, PendingJoinEntry } from './types.ts';

const MAX_AGE_MS = 604_800_000;
const MAX_ATTEMPTS = 25;
const NONE: readonly PendingJoinEntry[] = [];

type Joins = readonly PendingJoinEntry[];
type Edit = (pending: Joins) => Joins;

interface ViewerJoins {
  readonly viewer: Pubkey;
  /** As stored on the device. */
  stored: Joins;
  /** Local changes that haven't been stored yet. */
  edits: readonly Edit[];
  /** The stored joins with these changes. A new array after every change. */
  pending: Joins;
  readonly attempted: Set<string>;
  expired: readonly CommunityListEntry[];
  loading?: Promise<void>;
  stopWatching?: Release;
}

let joins: ViewerJoins | undefined;
const listeners = new Listeners();

export const subscribePendingJoins = (listener: () => void): Release => listeners.subscribe(listener);

export const pendingJoinsOf = (viewer: Pubkey | undefined): readonly PendingJoinEntry[] =>
  (joins?.viewer === viewer && joins?.pending) || NONE;

export const getPendingJoin = (viewer: Pubkey, communityId: string): PendingJoinEntry | undefined =>
  pendingJoinsOf(viewer).find(({ community_id }) => community_id === communityId);

/** Resolves when the stored joins have been loaded. The lookups above need that. */
export function loadPendingJoins(viewer: Pubkey): Promise<void> {
  const viewerJoins = joinsOf(viewer);
  // The next call tries again. Until one succeeds, the stored data isn't overwritten.
  viewerJoins.loading ??= load(viewerJoins).catch(() => void (viewerJoins.loading = undefined));
  return viewerJoins.loading;
}

export async function addPendingJoin(viewer: Pubkey, entry: CommunityListEntry): Promise<void> {
  const added = { ...entry, pending_first_seen: deviceMs(), pending_attempts: 0 };
  await change(joinsOf(viewer), (pending) => [...without(pending, entry.community_id), added]);
}

/** Call this when the join has succeeded or become impossible. */
export async function dropPendingJoin(viewer: Pubkey, communityId: string): Promise<void> {
  if (joins && joins.viewer !== viewer) return;
  await change(joinsOf(viewer), (pending) => without(pending, communityId));
}

/** Resolves to `true` if that was the last attempt, so that the join is given up. */
export async function countPendingJoinAttempt(viewer: Pubkey, communityId: string): Promise<boolean> {
  const join = getPendingJoin(viewer, communityId);
  if (!join) return false;
  const counted = { ...join, pending_attempts: join.pending_attempts + 1 };
  if (isHopeless(counted)) {
    await dropPendingJoin(viewer, communityId);
    return true;
  }
  await change(joinsOf(viewer), (pending) =>
    pending.map((entry) => (entry.community_id === communityId ? counted : entry)),
  );
  return false;
}

/** Whether `takeExpiredPendingJoins` would return anything. */
export const hasExpiredPendingJoins = (viewer: Pubkey | undefined): boolean =>
  joins !== undefined && joins.viewer === viewer && joins.expired.length > 0;

/** The joins that were given up when they were loaded. Returns each only once. */
export function takeExpiredPendingJoins(viewer: Pubkey): readonly CommunityListEntry[] {
  if (joins?.viewer !== viewer) return NONE;
  const { expired } = joins;
  joins.expired = NONE;
  return expired;
}

/** Returns `false` while another attempt is running. */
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
  joins?.stopWatching?.();
  joins = undefined;
  listeners.notify();
}

/** Switching the account clears the previous one's joins from memory, but not from the device. */
function joinsOf(viewer: Pubkey): ViewerJoins {
  if (joins?.viewer !== viewer) {
    registerExitReset('pending joins', resetPendingJoins);
    joins?.stopWatching?.();
    joins = { viewer, stored: NONE, edits: [], pending: NONE, attempted: new Set(), expired: NONE };
  }
  return joins;
}

const without = (pending: Joins, communityId: string): Joins =>
  pending.filter(({ community_id }) => community_id !== communityId);

/** Applies the change immediately, and then stores it on top of changes by other tabs. */
async function change(viewerJoins: ViewerJoins, edit: Edit): Promise<void> {
  viewerJoins.edits = [...viewerJoins.edits, edit];
  show(viewerJoins);
  await loadPendingJoins(viewerJoins.viewer);
  await store(viewerJoins, edit);
}

function show(viewerJoins: ViewerJoins): void {
  viewerJoins.pending = viewerJoins.edits.reduce((pending, edit) => edit(pending), viewerJoins.stored);
  if (viewerJoins === joins) listeners.notify();
}

/** If storing fails, the change stays in memory until the page closes. */
async function store(viewerJoins: ViewerJoins, edit: Edit): Promise<void> {
  if (viewerJoins !== joins || !viewerJoins.loading) return;
  await withTabLock(pendingJoinsLock(viewerJoins.viewer), async () => {
    const stored = edit(await readStored(viewerJoins));
    await writeSealed(pendingJoinsKey(viewerJoins.viewer), stored);
    viewerJoins.stored = stored;
    viewerJoins.edits = viewerJoins.edits.filter((each) => each !== edit);
    show(viewerJoins);
  }).catch(() => {});
}

const readStored = async ({ viewer }: ViewerJoins): Promise<Joins> => {
  const stored = await readSealed(pendingJoinsKey(viewer));
  return (Array.isArray(stored) ? stored : []).flatMap(parsePendingJoin);
};

async function load(viewerJoins: ViewerJoins): Promise<void> {
  const readAgain = async () => {
    viewerJoins.stored = await readStored(viewerJoins);
    show(viewerJoins);
  };
  viewerJoins.stopWatching ??= getLocalDb().kv.watch(
    pendingJoinsKey(viewerJoins.viewer),
    () => void readAgain().catch(() => {}),
  );
  await readAgain();
  viewerJoins.expired = viewerJoins.pending.filter(isHopeless);
  if (viewerJoins.stored.length === 0) return;
  const dropExpired: Edit = (pending) => pending.filter((join) => !isHopeless(join));
  viewerJoins.edits = [...viewerJoins.edits, dropExpired];
  show(viewerJoins);
  // Also removes joins with an impossible date.
  await store(viewerJoins, dropExpired);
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
    return []; // Without its keys, a community can't be joined.
  }
}

const isHopeless = ({ pending_attempts, pending_first_seen }: PendingJoinEntry): boolean =>
  deviceMs() - pending_first_seen > MAX_AGE_MS || pending_attempts >= MAX_ATTEMPTS;
