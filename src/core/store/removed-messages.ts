// Messages that the user has removed from this device only. Relays send them again, but they are no longer shown.
import { getActivePubkey } from '../config/active-account.ts';
import type { EventId, Pubkey } from '../contracts/ids.ts';
import type { Release } from '../contracts/release.ts';
import { readLocal, watchOtherTabsLocal, writeLocal } from '../local-storage.ts';
import { removedMessagesKey } from '../names/storage-keys.ts';
import { Listeners } from '../listeners.ts';

const MAX_REMOVED = 5000;

/** Only one account at a time; ids are oldest first. */
let known: { readonly viewer: Pubkey; readonly ids: ReadonlySet<string> } | undefined;
const changes = new Listeners();
let stopWatching: Release | undefined;

export const removedMessageIds = (viewer: Pubkey | undefined): ReadonlySet<string> =>
  viewer ? removedBy(viewer) : new Set();

export function isRemovedMessage(rumorId: string): boolean {
  const viewer = getActivePubkey();
  return viewer !== null && removedBy(viewer).has(rumorId);
}

export function markRemovedMessage(viewer: Pubkey, rumorId: EventId): void {
  const before = removedBy(viewer);
  if (before.has(rumorId)) return;
  // Another tab may have written the list since this one has read it.
  const ids = [...new Set([...readIds(viewer), ...before, rumorId])].slice(-MAX_REMOVED);
  known = { viewer, ids: new Set(ids) };
  writeLocal(removedMessagesKey(viewer), JSON.stringify(ids));
  changes.notify();
}

/** Also notifies of changes by other tabs. */
export function subscribeRemovedMessages(listener: () => void): Release {
  // There are many listeners, so the list is read again once for all of them.
  if (changes.size === 0) stopWatching = watchOtherTabsLocal(removedMessagesKey(''), readAgain);
  const stop = changes.subscribe(listener);
  return () => {
    stop();
    if (changes.size === 0) stopWatching?.();
  };
}

function readAgain(): void {
  known = undefined;
  changes.notify();
}

export function forgetRemovedMessages(): void {
  known = undefined;
}

function removedBy(viewer: Pubkey): ReadonlySet<string> {
  if (known?.viewer !== viewer) known = { viewer, ids: new Set(readIds(viewer)) };
  return known.ids;
}

function readIds(viewer: Pubkey): string[] {
  try {
    const ids: unknown = JSON.parse(readLocal(removedMessagesKey(viewer)) ?? '[]');
    return Array.isArray(ids) ? ids.filter((id) => typeof id === 'string') : [];
  } catch {
    return [];
  }
}
