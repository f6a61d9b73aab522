import type { Release } from '../contracts/release.ts';
import { SCHEMA_VERSION_KEY } from '../names/kv-prefixes.ts';
import { Listeners } from './listeners.ts';
import { getLocalDb } from './local-db.ts';

const maps = new Set<{ reset(): void }>();

/** Forgets what every map holds in memory, as a logout does before and after the device is wiped. */
export function resetKvPrefixMaps(): void {
  for (const map of maps) map.reset();
}

/**
 * Small bookkeeping that outlives the page: a map in memory, written through to the key-value store under one prefix.
 * Memory is the truth for this page, so a failing store is never reported. Await `ready` before you rely on a gap.
 */
export class KvPrefixMap<Value> {
  readonly #prefix: string;
  #entries = new Map<string, Value>();
  readonly #listeners = new Listeners();
  #warming: Promise<void> | undefined;
  #warmed = false;
  /** Raised by each reset, so that a read begun before brings nothing back. */
  #generation = 0;
  /** Deleted while the store was still being read. */
  #deleted = new Set<string>();
  /** Not taken by the store, as on a full device: only this page has them. */
  readonly #refused = new Set<string>();

  constructor({ prefix }: { prefix: string }) {
    this.#prefix = prefix;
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
    this.#entries.set(id, value);
    this.#deleted.delete(id);
    this.#listeners.notify();
    getLocalDb()
      .kv.set(this.#prefix + id, value)
      .then(
        () => this.#refused.delete(id),
        () => this.#refused.add(id),
      );
  }

  delete(id: string): void {
    this.#entries.delete(id);
    if (!this.#warmed) this.#deleted.add(id);
    this.#listeners.notify();
    getLocalDb()
      .kv.delete(this.#prefix + id)
      .catch(() => {});
  }

  /** False when another tab has deleted the entry since this one has read the store. It can't have what was never kept. */
  async isStored(id: string): Promise<boolean> {
    const { kv } = getLocalDb();
    const reads = [this.#prefix + id, SCHEMA_VERSION_KEY].map((key) => kv.get(key));
    const [value, version] = await Promise.all(reads).catch(() => []);
    return value !== undefined || version === undefined || this.#refused.has(id);
  }

  /** Resolves once the stored entries are in memory. After a failure the next call tries again. */
  ready(): Promise<void> {
    return (this.#warming ??= this.#warm());
  }

  subscribe(listener: () => void): Release {
    return this.#listeners.subscribe(listener);
  }

  /** Deletes all entries, also the stored ones. */
  async clear(): Promise<void> {
    this.#empty();
    this.#warmed = true;
    this.#warming = Promise.resolve();
    this.#listeners.notify();
    const { kv } = getLocalDb();
    try {
      const stored = await kv.list({ prefix: this.#prefix });
      // What was set since then stays.
      const old = stored.filter(({ key }) => !this.#entries.has(key.slice(this.#prefix.length)));
      await Promise.all(old.map(({ key }) => kv.delete(key)));
    } catch {
      // What is left shows up again at the next start.
    }
  }

  /** Forgets what is in memory; the stored entries stay. */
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
    this.#generation++;
  }

  async #warm(): Promise<void> {
    const generation = this.#generation;
    try {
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
