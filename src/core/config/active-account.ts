// The account whose settings and data this tab uses. When another tab switches accounts, this one follows only after a
// reload.
import { parsePubkey, type Pubkey } from '../contracts/ids.ts';
import type { Release } from '../contracts/release.ts';
import { Listeners } from '../listeners.ts';
import { readLocal, writeLocal } from '../local-storage.ts';
import { ACTIVE_PUBKEY_KEY } from '../names/storage-keys.ts';

/** Undefined until first read. */
let active: Pubkey | null | undefined;
let boot: Pubkey | null | undefined;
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
  writeLocal(ACTIVE_PUBKEY_KEY, pubkey);
  changes.notify();
}

export const subscribeActivePubkey = (listener: () => void): Release => changes.subscribe(listener);
