// An account created on this device exists nowhere else until its key has been saved. Until then the user is reminded.
import { useSyncExternalStore } from 'react';
import { deviceMs } from '#src/core/clock.ts';
import type { Release } from '#src/core/contracts/release.ts';
import { readLocal, readLocalObject, watchOtherTabsLocal, writeLocal } from '#src/core/local-storage.ts';
import { accountScopedKey, KEY_BACKUP_PENDING_KEY } from '#src/core/names/storage-keys.ts';
import { Listeners } from '#src/core/listeners.ts';

const FIRST_REMINDER_MS = 3_600_000;
const NEXT_REMINDER_MS = 86_400_000;

const changes = new Listeners();
const keyOf = (pubkey: string): string => accountScopedKey(KEY_BACKUP_PENDING_KEY, pubkey);

/** Call it for a key that was just created. */
export const setKeyBackupPending = (pubkey: string, nowMs = deviceMs()): void =>
  write(pubkey, JSON.stringify({ remindAt: nowMs + FIRST_REMINDER_MS }));

/** Call it when the user has seen the reminder without saving the key. */
export function snoozeKeyBackup(pubkey: string, nowMs = deviceMs()): void {
  if (readKeyBackupRemindAt(pubkey) === null) return;
  write(pubkey, JSON.stringify({ remindAt: nowMs + NEXT_REMINDER_MS }));
}

/** Call it when the key was saved, or when the account is removed from the device. */
export const clearKeyBackupPending = (pubkey: string): void => write(pubkey, null);

/**
 * When to remind the user, on the device clock; null when there is nothing to save. A damaged record is due
 * immediately, and so is one that was written while the clock was ahead.
 */
export function readKeyBackupRemindAt(pubkey: string): number | null {
  if (readLocal(keyOf(pubkey)) === null) return null;
  const remindAt = readLocalObject(keyOf(pubkey))?.remindAt;
  return typeof remindAt === 'number' && remindAt <= deviceMs() + NEXT_REMINDER_MS ? remindAt : 0;
}

export const useKeyBackupRemindAt = (pubkey: string | undefined): number | null =>
  useSyncExternalStore(subscribe, () => (pubkey ? readKeyBackupRemindAt(pubkey) : null));

function write(pubkey: string, text: string | null): void {
  writeLocal(keyOf(pubkey), text);
  changes.notify();
}

function subscribe(listener: () => void): Release {
  const releases = [changes.subscribe(listener), watchOtherTabsLocal(KEY_BACKUP_PENDING_KEY, listener)];
  return () => {
    for (const release of releases) release();
  };
}
