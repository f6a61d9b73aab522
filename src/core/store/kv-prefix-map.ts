import { replaceEqualDeep } from '@tanstack/react-query';
import type { Release } from '../contracts/release.ts';
import type { SharedKvStore } from '../contracts/store.ts';
import { SCHEMA_VERSION_KEY } from '../names/kv-prefixes.ts';
import { Listeners } from '../listeners.ts';
import { getLocalDb } from './local-db.ts';

const maps = new Set<{ reset(): void }>();

/** Clears the memory of all maps. A logout does so before and after wiping the device. */
export function resetKvPrefixMaps(): void {
  for (const map of maps) map.reset();
}

interface KvPrefixMapSetup {
  readonly prefix: string;
  /** False for data about this page only, such as what it reads live. */
  readonly hearsOtherTabs?: boolean;
}

/**
 * Small records that outlive the page: a map in memory, written through to the key-value store under one prefix. The
 * memory counts for this page, so storage errors aren't reported. Once loaded, the map adopts other tabs' changes.
 * Await `ready` before relying on a missing entry.
 */
export class KvPrefixMap<Value> {
  readonly #prefix: string;
  readonly #hearsOtherTabs: boolean;
  #entries = new Map<string, Value>();
  readonly #listeners = new Listeners();
  #warming: Promise<void> | undefined;
  #warmed = false;
  #stopWatching: Release | undefined;
  /** Increases with each reset, so that a read that began earlier restores nothing. */
  #generation = 0;
  /** Ids deleted while the store was still being read. */
  #deleted = new Set<string>();
  /** Ids whose value the store has refused, for example because the device is full: only this page has them. */
  readonly #refused = new Set<string>();
  /**
   * For each read underway, the ids whose result counts. Changing an entry removes its id, because the change is newer.
   */
  readonly #readings = new Set<Set<string>>();

  constructor({ prefix, hearsOtherTabs = true }: KvPrefixMapSetup) {
    this.#prefix = prefix;
    this.#hearsOtherTabs = hearsOtherTabs;
    maps.add(this);
  }

  /** Whether the stored entries are in memory. */
  get warmed(): boolean {
    return this.#warmed;
  }

  get(id: string): Value | undefined {
    return this.#entries.get(id);
  }

  ids(): string[] {
    return [...this.#entries.keys()];
  }

  set(id: string, value: Value): void {
    // Written before the listeners are notified: one that reads the store immediately must not find the old value.
    const stored = getLocalDb().kv.set(this.#prefix + id, value);
    this.#change(id, value);
    stored.then(
      () => this.#refused.delete(id),
      () => this.#refused.add(id),
    );
  }

  delete(id: string): void {
    const deleted = getLocalDb().kv.delete(this.#prefix + id);
    this.#change(id, undefined);
    deleted.catch(() => {});
  }

  /**
   * Changes a value based on the old one. `change` is called with the value in memory and, once more, with the stored
   * value, which another tab may have changed. If it returns `undefined`, the entry is deleted. Resolves when the value
   * is stored.
   */
  async update(id: string, change: (value: Value | undefined) => Value | undefined): Promise<void> {
    this.#change(id, change(this.#entries.get(id)));
    // Listeners may have begun to read the previous stored value.
    this.#dropReadings(id);
    const changeStored = (stored: unknown) => change((stored ?? undefined) as Value | undefined);
    try {
      await this.#read([id], async (kv) => [await kv.update(this.#prefix + id, changeStored)]);
    } catch {
      const value = this.#entries.get(id);
      if (value !== undefined) this.set(id, value);
    }
  }

  /** Reads the stored entry again, for callers that have waited for another tab. */
  async latest(id: string): Promise<Value | undefined> {
    await this.#readAgain([id]);
    return this.#entries.get(id);
  }

  /** Resolves once the stored entries are in memory. After a failure the next call tries again. */
  ready(): Promise<void> {
    return (this.#warming ??= this.#warm());
  }

  subscribe(listener: () => void): Release {
    return this.#listeners.subscribe(listener);
  }

  /** Deletes all entries, including stored ones. */
  async clear(): Promise<void> {
    this.#empty();
    this.#warmed = true;
    this.#warming = Promise.resolve();
    this.#watch();
    this.#listeners.notify();
    const { kv } = getLocalDb();
    try {
      const stored = await kv.list({ prefix: this.#prefix });
      // Entries set since then stay.
      const old = stored.filter(({ key }) => !this.#entries.has(key.slice(this.#prefix.length)));
      await Promise.all(old.map(({ key }) => kv.delete(key)));
    } catch {
      // Remaining entries reappear at the next start.
    }
  }

  /** Clears the memory; the stored entries stay. */
  reset(): void {
    this.#empty();
    this.#warmed = false;
    this.#warming = undefined;
    this.#listeners.notify();
  }

  #empty(): void {
    this.#entries = new Map();
    this.#deleted = new Set();
    this.#refused.clear();
    for (const ids of this.#readings) ids.clear();
    this.#stopWatching?.();
    this.#stopWatching = undefined;
    this.#generation++;
  }

  #change(id: string, value: Value | undefined): void {
    this.#dropReadings(id);
    this.#put(id, value);
    this.#listeners.notify();
  }

  #dropReadings(id: string): void {
    for (const ids of this.#readings) ids.delete(id);
  }

  #put(id: string, value: Value | undefined): void {
    if (value === undefined) {
      this.#entries.delete(id);
      if (!this.#warmed) this.#deleted.add(id);
    } else {
      this.#entries.set(id, value);
      this.#deleted.delete(id);
    }
  }

  #watch(): void {
    if (!this.#hearsOtherTabs) return;
    const idOf = (key: string) => key.slice(this.#prefix.length);
    this.#stopWatching ??= getLocalDb().kv.watch(this.#prefix, (keys) => void this.#readAgain(keys.map(idOf)));
  }

  #readAgain(ids: readonly string[]): Promise<void> {
    return this.#read(ids, async (kv) => {
      const keys = [SCHEMA_VERSION_KEY, ...ids.map((id) => this.#prefix + id)];
      const [version, ...values] = await Promise.all(keys.map((key) => kv.get(key)));
      // Without a usable database reads find nothing, and refused values were never stored. In both cases the value in
      // memory stays.
      const isKept = (id: string) => version === undefined || this.#refused.has(id);
      return ids.map((id, at) => values[at] ?? (isKept(id) ? this.#entries.get(id) : undefined));
    });
  }

  /** Adopts the values that `read` resolves to, one per id. */
  async #read(ids: readonly string[], read: (kv: SharedKvStore) => Promise<readonly unknown[]>): Promise<void> {
    const current = new Set(ids);
    this.#readings.add(current);
    try {
      const values = await read(getLocalDb().kv);
      let isChanged = false;
      for (const [at, id] of ids.entries()) {
        const before = this.#entries.get(id);
        // Two tabs often compute the same value, and an unchanged one needn't re-render anything.
        const value = replaceEqualDeep(before, values[at] ?? undefined) as Value | undefined;
        if (!current.has(id) || value === before) continue;
        this.#put(id, value);
        isChanged = true;
      }
      if (isChanged) this.#listeners.notify();
    } finally {
      this.#readings.delete(current);
    }
  }

  async #warm(): Promise<void> {
    const generation = this.#generation;
    try {
      // Before reading, so that no change is missed.
      this.#watch();
      const stored = await getLocalDb().kv.list({ prefix: this.#prefix });
      if (generation !== this.#generation) return;
      for (const { key, value } of stored) {
        const id = key.slice(this.#prefix.length);
        if (value === null || this.#entries.has(id) || this.#deleted.has(id)) continue;
        this.#entries.set(id, value as Value);
      }
      this.#deleted.clear();
      this.#warmed = true;
      this.#listeners.notify();
    } catch {
      if (generation === this.#generation) this.#warming = undefined;
    }
  }
}
