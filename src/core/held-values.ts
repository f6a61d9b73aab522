import type { Release } from './contracts/release.ts';
import { Listeners } from './listeners.ts';

/** Something that takes memory until it is closed. */
export interface Held {
  readonly bytes: number;
  close(): void;
}

interface Entry<Value> {
  /** Null while it is made, nothing when that has failed. */
  value: Value | null | undefined;
  readonly users: Listeners;
}

export interface HeldValuesLimits {
  readonly maxEntries: number;
  /** For values that nobody holds. */
  readonly maxIdleBytes: number;
}

/**
 * Values that are made when somebody first holds them, and shared by all who do. Afterwards they stay for a while, and a
 * failure only for as long as somebody shows it.
 */
export class HeldValues<Value extends Held> {
  readonly #limits: HeldValuesLimits;
  /** Least recently used first. */
  readonly #entries = new Map<string, Entry<Value>>();

  constructor(limits: HeldValuesLimits) {
    this.#limits = limits;
  }

  /** Null for what is being made, or has not been asked for. */
  peek(key: string): Value | null | undefined {
    const entry = this.#entries.get(key);
    return entry ? entry.value : null;
  }

  /** Calls when it is there. */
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
