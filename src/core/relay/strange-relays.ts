// Any website can link to the page of a group server, and such a server must not learn who visits it. So the account is
// unknown there until the user has chosen the server: it doesn't log in, no request names it, and nothing that it has
// signed is sent.
import { useSyncExternalStore } from 'react';
import { normalizeRelayUrl } from '../config/relay-url.ts';
import type { Release } from '../contracts/release.ts';
import { registerExitReset } from '../exit-resets.ts';
import { Listeners } from '../listeners.ts';
import { isPrivateHost } from '../urls/private-host.ts';

/** Requests of a page can begin this long after it was closed. */
const AFTERWARDS_MS = 60_000;

/** By address. `known`: the user has chosen the server, even if the account's list doesn't name it yet. */
const visited = new Map<string, 'stranger' | 'known'>();
/** Pages that were closed, until their servers are forgotten. */
const leaving = new Map<string, ReturnType<typeof setTimeout>>();
const changes = new Listeners();

const keyOf = (relay: string): string => normalizeRelayUrl(relay) ?? relay;

/** Keeps the account unknown to this relay while its page is open. */
export function visitAsStranger(relay: string): Release {
  const key = keyOf(relay);
  registerExitReset('strange relays', () => visited.clear());
  clearTimeout(leaving.get(key));
  if (!visited.has(key)) note(key, 'stranger');
  return () =>
    void leaving.set(
      key,
      setTimeout(() => {
        leaving.delete(key);
        note(key, undefined);
      }, AFTERWARDS_MS),
    );
}

/** From now on, the relay may know the account. */
export function introduceTo(relay: string): void {
  if (visited.has(keyOf(relay))) note(keyOf(relay), 'known');
}

export const isStrangeRelay = (relay: string): boolean => visited.get(keyOf(relay)) === 'stranger';

/** Links from strangers must not lead into the user's own network. */
export const isForbiddenRelay = (relay: string): boolean => isStrangeRelay(relay) && isPrivateHost(relay);

/** `undefined` before the relay's page is open. */
export const useVisit = (relay: string | undefined): 'stranger' | 'known' | undefined =>
  useSyncExternalStore(
    (listener) => changes.subscribe(listener),
    () => (relay ? visited.get(keyOf(relay)) : undefined),
  );

function note(key: string, visit: 'stranger' | 'known' | undefined): void {
  if (visit) visited.set(key, visit);
  else visited.delete(key);
  changes.notify();
}
