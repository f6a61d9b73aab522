// Inactive communities and servers leave the live subscription until the user opens them. This file records which ones
// were opened since the page was loaded, and which ones have left. A key consists of a kind and an id, such as
// "t2:<community>".
import { nowSeconds } from '../clock.ts';
import type { Release } from '../contracts/release.ts';
import { WIRE_DEFERRED_PREFIX } from '../names/kv-prefixes.ts';
import { KvPrefixMap } from '../store/kv-prefix-map.ts';
import { Listeners } from '../listeners.ts';

const focused = new Set<string>();
const lastOfKind = new Map<string, string>();
const changes = new Listeners();
let changeCount = 0;

/**
 * Since when each key has been off the live subscription, in Unix seconds. After a restart, this also shows which ones
 * have to catch up.
 */
const deferrals = new KvPrefixMap<unknown>({ prefix: WIRE_DEFERRED_PREFIX, hearsOtherTabs: false });

/** Call it when the user opens the community or server. It then stays subscribed until the page is closed. */
export function markWireFocused(key: string): void {
  lastOfKind.set(kindOf(key), key.slice(kindOf(key).length));
  if (focused.has(key)) return;
  focused.add(key);
  changeCount++;
  changes.notify();
}

/** Keeps it subscribed for another reason, without notifying listeners. */
export const markWireFocusedQuietly = (key: string): void => void focused.add(key);
export const isWireFocused = (key: string): boolean => focused.has(key);
/** The id that was opened last, for a kind such as "t2:". */
export const lastFocusedWireKey = (kind: string): string | undefined => lastOfKind.get(kind);
export const subscribeWireFocus = (listener: () => void): Release => changes.subscribe(listener);
/** Increases with each key that is opened for the first time. */
export const countWireFocusChanges = (): number => changeCount;

export const wireDeferralsReady = (): Promise<void> => deferrals.ready();
export const isWireDeferred = (key: string): boolean => Number(deferrals.get(key)) > 0;
export function deferFromWire(key: string): void {
  if (!isWireDeferred(key)) deferrals.set(key, nowSeconds());
}
export function endWireDeferral(key: string): void {
  if (deferrals.get(key) !== undefined) deferrals.delete(key);
}

const kindOf = (key: string): string => key.slice(0, key.indexOf(':') + 1);
