// Joins that no relay has accepted yet. They are stored across visits until the guestbook contains them or the user
// leaves the community.
import type { NostrEvent } from '#src/core/contracts/events.ts';
import type { CommunityId, Pubkey } from '#src/core/contracts/ids.ts';
import type { Release } from '#src/core/contracts/release.ts';
import { registerExitReset } from '#src/core/exit-resets.ts';
import { GUESTBOOK_JOIN_PREFIX } from '#src/core/names/kv-prefixes.ts';
import { KvPrefixMap } from '#src/core/store/kv-prefix-map.ts';
import { Listeners } from '#src/core/listeners.ts';
import type { InviteAttribution } from '#src/community/protocol/guestbook/types.ts';

export interface PendingGuestbookJoin {
  readonly viewer: Pubkey;
  readonly communityIdHex: CommunityId;
  /** The user's join time, which the entry will state. */
  readonly ms: number;
  readonly attribution?: InviteAttribution;
  /** The signed entry, for the guestbook of the root epoch in `epoch`. */
  readonly wrap?: NostrEvent;
  readonly epoch?: string;
  readonly failures: number;
  /** Device time; 0 means immediately. */
  readonly nextAttemptAt: number;
  readonly lastError?: string;
}

const joins = new KvPrefixMap<PendingGuestbookJoin>({ prefix: GUESTBOOK_JOIN_PREFIX });
const inFlight = new Set<string>();
const attempts = new Listeners();

const nameOf = (viewer: Pubkey, communityIdHex: CommunityId): string => `${viewer}:${communityIdHex}`;

/** Saving the same join again makes it due immediately but keeps its progress. */
export function savePendingGuestbookJoin(
  join: Pick<PendingGuestbookJoin, 'viewer' | 'communityIdHex' | 'ms' | 'attribution'>,
): void {
  const known = getPendingGuestbookJoin(join.viewer, join.communityIdHex);
  if (known?.ms !== join.ms) writePendingGuestbookJoin({ ...join, failures: 0, nextAttemptAt: 0 });
  else if (known.nextAttemptAt !== 0) writePendingGuestbookJoin({ ...known, nextAttemptAt: 0 });
}

export const writePendingGuestbookJoin = (join: PendingGuestbookJoin): void =>
  joins.set(nameOf(join.viewer, join.communityIdHex), join);

export const clearPendingGuestbookJoin = (viewer: Pubkey, communityIdHex: CommunityId): void =>
  joins.delete(nameOf(viewer, communityIdHex));

export const getPendingGuestbookJoin = (
  viewer: Pubkey,
  communityIdHex: CommunityId,
): PendingGuestbookJoin | undefined => joins.get(nameOf(viewer, communityIdHex));

export const pendingGuestbookJoinsOf = (viewer: Pubkey): PendingGuestbookJoin[] =>
  joins.ids().flatMap((id) => (id.startsWith(`${viewer}:`) ? (joins.get(id) ?? []) : []));

/** Resolves when the joins have been loaded from the device. The functions above need that. */
export const pendingGuestbookJoinsReady = (): Promise<void> => joins.ready();

/** Notifies when a join is added, changed or removed, and when an attempt starts or ends. */
export function subscribePendingGuestbookJoins(listener: () => void): Release {
  void joins.ready();
  const releases = [joins.subscribe(listener), attempts.subscribe(listener)];
  return () => {
    for (const release of releases) release();
  };
}

export const isGuestbookJoinInFlight = (viewer: Pubkey, communityIdHex: CommunityId): boolean =>
  inFlight.has(nameOf(viewer, communityIdHex));

/** Returns a function that ends the attempt, or `undefined` if another one is running. */
export function beginGuestbookJoinAttempt(viewer: Pubkey, communityIdHex: CommunityId): Release | undefined {
  const name = nameOf(viewer, communityIdHex);
  if (inFlight.has(name)) return undefined;
  registerExitReset('guestbook joins', clearGuestbookJoinsInFlight);
  inFlight.add(name);
  attempts.notify();
  return () => {
    if (inFlight.delete(name)) attempts.notify();
  };
}

const clearGuestbookJoinsInFlight = (): void => inFlight.clear();
