// Joins that no relay has taken yet. They outlive the page, and stay until the guestbook has them or the person leaves.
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
  /** When the person joined, as their entry will say. */
  readonly ms: number;
  readonly attribution?: InviteAttribution;
  /** Signed already, for the guestbook of this root epoch. */
  readonly wrap?: NostrEvent;
  readonly epoch?: string;
  readonly failures: number;
  /** By the device's clock; 0 is at once. */
  readonly nextAttemptAt: number;
  readonly lastError?: string;
}

const joins = new KvPrefixMap<PendingGuestbookJoin>({ prefix: GUESTBOOK_JOIN_PREFIX });
const inFlight = new Set<string>();
const attempts = new Listeners();

const nameOf = (viewer: Pubkey, communityIdHex: CommunityId): string => `${viewer}:${communityIdHex}`;

/** The same join again is due at once and keeps what was done for it. */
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

/** Resolves when the functions above know what the device keeps. */
export const pendingGuestbookJoinsReady = (): Promise<void> => joins.ready();

/** Hears of every join that comes, changes or goes, and when an attempt begins or ends. */
export function subscribePendingGuestbookJoins(listener: () => void): Release {
  void joins.ready();
  const releases = [joins.subscribe(listener), attempts.subscribe(listener)];
  return () => {
    for (const release of releases) release();
  };
}

export const isGuestbookJoinInFlight = (viewer: Pubkey, communityIdHex: CommunityId): boolean =>
  inFlight.has(nameOf(viewer, communityIdHex));

/** Returns the way to end the attempt; nothing while another one runs. */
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
