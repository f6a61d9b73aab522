// Up to when each room has been read. Times only move forward, so tabs and devices can be merged in any order.
import { isClockMeasured, nowSeconds, onClockCorrected } from '#src/core/clock.ts';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import type { Release } from '#src/core/contracts/release.ts';
import { readLocalObject, writeLocal } from '#src/core/local-storage.ts';
import { accountScopedKey, READ_STATE_KEY } from '#src/core/names/storage-keys.ts';
import { Listeners } from '#src/core/listeners.ts';
import type { ReadStateMap } from './read-state-context.ts';

/** A message may be dated slightly ahead. A later position would hide new messages. */
const MAX_AHEAD_SECS = 60;

/** The later time for each room. Returns the same map when nothing is new. */
export function mergeReadState(local: ReadStateMap, incoming: ReadStateMap, nowSecs: number): ReadStateMap {
  const later = Object.entries(incoming)
    .map(([key, secs]) => [key, Math.min(secs, nowSecs + MAX_AHEAD_SECS)] as const)
    .filter(([key, secs]) => secs > (local[key] ?? 0));
  return later.length > 0 ? { ...local, ...Object.fromEntries(later) } : local;
}

/** An account's read positions on this device. */
export class DeviceReadState {
  readonly #storageKey: string;
  readonly #listeners = new Listeners();
  #map: ReadStateMap;

  constructor(pubkey: Pubkey) {
    this.#storageKey = accountScopedKey(READ_STATE_KEY, pubkey);
    this.#map = mergeReadState({}, this.#load(), nowSeconds());
  }

  readonly read = (): ReadStateMap => this.#map;

  readonly merge = (incoming: ReadStateMap): void => {
    // Another tab may have stored later positions.
    const stored = this.#load();
    const merged = mergeReadState(mergeReadState(this.#map, stored, nowSeconds()), incoming, nowSeconds());
    if (merged === this.#map) return;
    this.#map = merged;
    // If the device clock is behind, recent positions seem to be in the future until relay time is known. They must not
    // be lost.
    const kept = isClockMeasured() ? merged : mergeReadState(merged, stored, Infinity);
    writeLocal(this.#storageKey, JSON.stringify(kept));
    this.#listeners.notify();
  };

  readonly subscribe = (listener: () => void): Release => {
    const onStorage = ({ key }: StorageEvent) => key === this.#storageKey && this.merge({});
    window.addEventListener('storage', onStorage);
    const releases = [this.#listeners.subscribe(listener), onClockCorrected(() => this.merge({}))];
    return () => {
      window.removeEventListener('storage', onStorage);
      for (const release of releases) release();
    };
  };

  #load(): ReadStateMap {
    const stored = Object.entries(readLocalObject(this.#storageKey) ?? {});
    return Object.fromEntries(stored.filter((entry): entry is [string, number] => Number.isFinite(entry[1])));
  }
}
