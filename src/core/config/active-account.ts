// The account whose settings and data this tab uses. When another tab switches accounts, this one follows only after a
// reload.
import { nowMs, steadyMs } from '../clock.ts';
import { parsePubkey, type Pubkey } from '../contracts/ids.ts';
import type { Release } from '../contracts/release.ts';
import { Listeners } from '../listeners.ts';
import { readLocal, writeLocal } from '../local-storage.ts';
import { ACTIVE_PUBKEY_KEY } from '../names/storage-keys.ts';

/** Undefined until first read. */
let active: Pubkey | null | undefined;
let boot: Pubkey | null | undefined;
let sinceMs = 0;
const changes = new Listeners();

/** The account that was active when this page opened. */
export function getBootActivePubkey(): Pubkey | null {
  // Null is cached too: signing in later doesn't change who was active at the start.
  if (boot === undefined) boot = parsePubkey(readLocal(ACTIVE_PUBKEY_KEY)) ?? null;
  return boot;
}

export function getActivePubkey(): Pubkey | null {
  if (active === undefined) active = getBootActivePubkey();
  return active;
}

export function setActivePubkey(pubkey: Pubkey | null): void {
  if (pubkey === getActivePubkey()) return;
  active = pubkey;
  sinceMs = steadyMs();
  writeLocal(ACTIVE_PUBKEY_KEY, pubkey);
  changes.notify();
}

/**
 * The last full second before this tab began to use the account, in relay time. What others have written later is new to
 * the user, even if the page was still loading. Call it early: while a device sleeps, the result moves on.
 */
export const activeSinceSecs = (): number => Math.floor((nowMs() - (steadyMs() - sinceMs)) / 1000) - 1;

export const subscribeActivePubkey = (listener: () => void): Release => changes.subscribe(listener);
