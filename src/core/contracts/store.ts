// The device database: events by tenant, small values by key.
import type { NostrEvent, NostrFilter, Rumor } from './events.ts';
import type { Release } from './release.ts';

export interface QueryOptions {
  readonly signal?: AbortSignal;
}

export interface RumorStore {
  /** Newest first; in one second the lower id first. */
  query(filters: readonly NostrFilter[], options?: QueryOptions): Promise<Rumor[]>;
  event(event: Rumor | NostrEvent): Promise<void>;
  count(filters: readonly NostrFilter[], options?: QueryOptions): Promise<{ count: number; approximate: boolean }>;
  remove(filters: readonly NostrFilter[], options?: QueryOptions): Promise<void>;
}

/** Which keys to list: from `start` to before `end`, or a prefix with at most one of the two. */
export type KvSelector =
  | { readonly prefix?: string; readonly start?: string; readonly end?: undefined }
  | { readonly prefix?: string; readonly start?: undefined; readonly end?: string }
  | { readonly prefix?: undefined; readonly start: string; readonly end: string };

export interface KvEntry {
  readonly key: string;
  readonly value: unknown;
}

export interface KvStore {
  get(key: string): Promise<unknown>;
  set(key: string, value: unknown): Promise<void>;
  delete(key: string): Promise<void>;
  list(selector: KvSelector, options?: { limit?: number; reverse?: boolean }): Promise<KvEntry[]>;
}

/** The device's own, which all tabs share. */
export interface SharedKvStore extends KvStore {
  /**
   * Replaces a value by one that builds on it. `change` gets what is stored, and nobody writes in between. Resolves to the
   * new value; `undefined` deletes the key. Fails when the device can't keep it.
   */
  update(key: string, change: (value: unknown) => unknown): Promise<unknown>;
  /** Calls back with the keys that begin with `prefix` once another tab has stored or deleted them. */
  watch(prefix: string, listener: (keys: readonly string[]) => void): Release;
}

/** What an event can be found by beside its own fields: texts of the form `namespace:value`. */
export type SearchTermFn = (rumor: Rumor, tenantId: string) => readonly string[];

export interface TermOptions {
  readonly terms?: SearchTermFn;
  /** Raised when the terms of stored events change: they are then indexed again. */
  readonly termsGeneration?: number;
}

export interface KvUsage {
  readonly entries: number;
  readonly bytes: number;
  /** Largest first. */
  readonly groups: readonly { readonly group: string; readonly entries: number; readonly bytes: number }[];
}

export interface DbUsage {
  /** Only tenants that hold something. */
  readonly tenants: readonly { readonly id: string; readonly rumors: number; readonly bytes?: number }[];
  readonly kv?: KvUsage;
  /** Of a shell's database, whose files the browser does not count. */
  readonly fileBytes?: number;
}

/** The device database. A tenant is an event store of its own, such as one community's. */
export interface SarvikDB {
  tenant(id: string, options?: TermOptions): RumorStore;
  tenantIds(): Promise<string[]>;
  /** Deletes a tenant with all that it holds. */
  dropTenant(id: string): Promise<void>;
  /** Removes events from every tenant for good: a later write of the same id stores nothing. */
  forget(ids: readonly string[]): Promise<void>;
  usage(): Promise<DbUsage>;
  readonly kv: SharedKvStore;
  close(): void;
}

/** The event store that the program writes to: it finds the tenant of each event and refuses what may not be kept. */
export interface EventStore {
  tenant(id: string): RumorStore;
  event(event: NostrEvent | Rumor, options?: { relay?: string }): Promise<void>;
  query(filters: readonly NostrFilter[], options?: { relay?: string; signal?: AbortSignal }): Promise<Rumor[]>;
  count(
    filters: readonly NostrFilter[],
    options?: { relay?: string; signal?: AbortSignal },
  ): Promise<{ count: number; approximate: boolean }>;
  remove(filters: readonly NostrFilter[], options?: { relay?: string; signal?: AbortSignal }): Promise<void>;
}
