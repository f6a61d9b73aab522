// Whose settings and stored values this tab works with. It changes with a reload, never through another tab.
import { parsePubkey, type Pubkey } from '../contracts/ids.ts';
import type { Release } from '../contracts/release.ts';
import { Listeners } from '../listeners.ts';
import { readLocal, writeLocal } from '../local-storage.ts';
import { ACTIVE_PUBKEY_KEY } from '../names/storage-keys.ts';

/** Undefined until first asked for. */
let active: Pubkey | null | undefined;
let boot: Pubkey | null | undefined;
const changes = new Listeners();

/** The account that was active when this page opened. */
export function getBootActivePubkey(): Pubkey | null {
  // Null is an answer too: whoever signs in later was not there.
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
