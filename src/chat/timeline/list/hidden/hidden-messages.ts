// Messages that the user has hidden for themselves, on this device only. Messages removed after a report are kept in
// the community's store, muted people in the mute list; quarantined messages are only folded.
import type { Pubkey } from '#src/core/contracts/ids.ts';
import type { Release } from '#src/core/contracts/release.ts';
import { registerExitReset } from '#src/core/exit-resets.ts';
import { readLocal, watchOtherTabsLocal, writeLocal } from '#src/core/local-storage.ts';
import { hiddenMessagesKey } from '#src/core/names/storage-keys.ts';
import { Listeners } from '#src/core/listeners.ts';

const MAX_HIDDEN = 1000;
const NONE: ReadonlySet<string> = new Set();

interface HiddenList {
  readonly pubkey: Pubkey;
  /** Oldest first. */
  readonly ids: ReadonlySet<string>;
  /** False if the device couldn't store the list, which then lasts as long as the page. */
  readonly isStored: boolean;
}

/** The list of one account at a time. */
let known: HiddenList | undefined;
const changes = new Listeners();
let stopWatching: Release | undefined;

/** Returns the same set until it changes. */
export const hiddenMessageIds = (pubkey: Pubkey | null | undefined): ReadonlySet<string> =>
  pubkey ? listOf(pubkey).ids : NONE;

export function hideMessage(pubkey: Pubkey | null | undefined, id: string): void {
  if (pubkey && !listOf(pubkey).ids.has(id)) change(pubkey, (others) => [...others, id], id);
}

export function unhideMessage(pubkey: Pubkey | null | undefined, id: string): void {
  if (pubkey && listOf(pubkey).ids.has(id)) change(pubkey, (others) => others, id);
}

/** Also notifies of changes in other tabs. */
export function subscribeHiddenMessages(listener: () => void): Release {
  // One storage listener for all subscribers, so that the list is only read again once.
  if (changes.size === 0) stopWatching = watchOtherTabsLocal(hiddenMessagesKey(''), readAgain);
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

function listOf(pubkey: Pubkey): HiddenList {
  if (known?.pubkey !== pubkey) {
    registerExitReset('hidden messages', () => void (known = undefined));
    known = { pubkey, ids: new Set(readIds(pubkey)), isStored: true };
  }
  return known;
}

function change(pubkey: Pubkey, edit: (others: readonly string[]) => readonly string[], id: string): void {
  const { ids: before, isStored } = listOf(pubkey);
  // Another tab may have changed the list since this one has read it.
  const current = isStored ? readIds(pubkey) : [...before];
  const ids = edit(current.filter((each) => each !== id)).slice(-MAX_HIDDEN);
  known = { pubkey, ids: new Set(ids), isStored: writeLocal(hiddenMessagesKey(pubkey), JSON.stringify(ids)) };
  changes.notify();
}

function readIds(pubkey: Pubkey): readonly string[] {
  try {
    const ids: unknown = JSON.parse(readLocal(hiddenMessagesKey(pubkey)) ?? '[]');
    return Array.isArray(ids) ? ids.filter((id) => typeof id === 'string') : [];
  } catch {
    return [];
  }
}
