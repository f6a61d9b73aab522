import type { Release } from './contracts/release.ts';
import { Listeners } from './listeners.ts';

/** A value that takes memory until it is closed. */
export interface Held {
  readonly bytes: number;
  close(): void;
}

interface Entry<Value> {
  /** Null while it is being made, undefined if that failed. */
  value: Value | null | undefined;
  readonly users: Listeners;
}

export interface HeldValuesLimits {
  readonly maxEntries: number;
  /** For values that have no users. */
  readonly maxIdleBytes: number;
}

/**
 * A cache of shared values. A value is made for its first user and kept for a while after its last user is gone; a
 * failure is only kept while it has users.
 */
export class HeldValues<Value extends Held> {
  readonly #limits: HeldValuesLimits;
  /** Least recently used first. */
  readonly #entries = new Map<string, Entry<Value>>();

  constructor(limits: HeldValuesLimits) {
    this.#limits = limits;
  }

  /** Null if the value is still being made or was never requested, undefined if making it failed. */
  peek(key: string): Value | null | undefined {
    const entry = this.#entries.get(key);
    return entry ? entry.value : null;
  }

  /** Calls `onReady` when the value was made or has failed, but not if that was already the case. */
  hold(key: string, make: () => Promise<Value | undefined>, onReady: () => void): Release {
    const known = this.#entries.get(key);
    const entry = known ?? { value: null, users: new Listeners() };
    this.#entries.delete(key);
    this.#entries.set(key, entry);
    const stop = entry.users.subscribe(onReady);
    if (!known) void this.#fill(key, entry, make);
    return () => {
      stop();
      this.#evict();
    };
  }

  clear(): void {
    for (const { value } of this.#entries.values()) value?.close();
    this.#entries.clear();
  }

  async #fill(key: string, entry: Entry<Value>, make: () => Promise<Value | undefined>): Promise<void> {
    const value = await make().catch(() => undefined);
    if (this.#entries.get(key) !== entry) return value?.close();
    entry.value = value;
    entry.users.notify();
    this.#evict();
  }

  #evict(): void {
    const { maxEntries, maxIdleBytes } = this.#limits;
    let idleBytes = 0;
    for (const { value, users } of this.#entries.values()) if (users.size === 0) idleBytes += value?.bytes ?? 0;
    for (const [key, { value, users }] of this.#entries) {
      if (users.size > 0 || value === null) continue;
      const isTooMuch = this.#entries.size > maxEntries || (idleBytes > maxIdleBytes && value && value.bytes > 0);
      if (value && !isTooMuch) continue;
      this.#entries.delete(key);
      idleBytes -= value?.bytes ?? 0;
      value?.close();
    }
  }
}
