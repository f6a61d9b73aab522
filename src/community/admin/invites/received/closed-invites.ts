// Invites that only a remote signer can decrypt, which may prompt the user for each. They wait until the user allows
// it.
import { useSyncExternalStore } from 'react';
import type { NostrEvent } from '#src/core/contracts/events.ts';
import type { Release } from '#src/core/contracts/release.ts';
import { registerExitReset } from '#src/core/exit-resets.ts';
import { Listeners } from '#src/core/listeners.ts';

let closed: readonly NostrEvent[] = [];
const changes = new Listeners();
const subscribe = (listener: () => void): Release => changes.subscribe(listener);

export function addClosedInvites(wraps: readonly NostrEvent[]): void {
  registerExitReset('closed invites', () => void takeClosedInvites());
  const known = new Set(closed.map(({ id }) => id));
  closed = [...closed, ...wraps.filter(({ id }) => !known.has(id))];
  changes.notify();
}

/** Returns and removes them, for a caller that may decrypt them now. */
export function takeClosedInvites(): readonly NostrEvent[] {
  const wraps = closed;
  closed = [];
  changes.notify();
  return wraps;
}

export const countClosedInvites = (): number => closed.length;

export const useClosedInviteCount = (): number => useSyncExternalStore(subscribe, countClosedInvites);
