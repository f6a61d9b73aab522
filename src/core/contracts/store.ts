// The device database: events by tenant, small values by key.
import type { NostrEvent, NostrFilter, Rumor } from './events.ts';
import type { Release } from './release.ts';

export interface QueryOptions {
  readonly signal?: AbortSignal;
}

export interface RumorStore {
  /** Newest first; on equal timestamps the lower id first. */
  query(filters: readonly NostrFilter[], options?: QueryOptions): Promise<Rumor[]>;
  event(event: Rumor | NostrEvent): Promise<void>;
  count(filters: readonly NostrFilter[], options?: QueryOptions): Promise<{ count: number; approximate: boolean }>;
  remove(filters: readonly NostrFilter[], options?: QueryOptions): Promise<void>;
}

/** The keys to list: from `start` (inclusive) to `end` (exclusive), or a prefix with at most one of the two. */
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

/** The device's key-value store, shared by all tabs. */
export interface SharedKvStore extends KvStore {
  /**
   * Like `set` for each entry, but a worker may do it if there are many. Reads may not find them until this resolves,
   * and JSON must be able to represent the values.
   */
  setMany(entries: readonly KvEntry[]): Promise<void>;
  /**
   * Replaces a value atomically: `change` gets the stored value, and no other write comes in between. Resolves to the
   * new value; `undefined` deletes the key. Rejects when the value can't be stored.
   */
  update(key: string, change: (value: unknown) => unknown): Promise<unknown>;
  /** Notifies when another tab has stored or deleted keys that begin with `prefix`, and passes these keys. */
  watch(prefix: string, listener: (keys: readonly string[]) => void): Release;
}

/** Additional search terms of an event, in the form `namespace:value`. */
export type SearchTermFn = (rumor: Rumor, tenantId: string) => readonly string[];

export interface TermOptions {
  readonly terms?: SearchTermFn;
  /** Increase it when the terms of stored events change: they are then indexed again. */
  readonly termsGeneration?: number;
}

export interface KvUsage {
  readonly entries: number;
  readonly bytes: number;
  /** Largest first. */
  readonly groups: readonly { readonly group: string; readonly entries: number; readonly bytes: number }[];
}

export interface DbUsage {
  /** Only tenants that aren't empty. */
  readonly tenants: readonly { readonly id: string; readonly rumors: number; readonly bytes?: number }[];
  readonly kv?: KvUsage;
  /** Only for the database of a shell, whose files the browser doesn't count. */
  readonly fileBytes?: number;
}

/** The device database. A tenant is an event store of its own, such as one community's. */
export interface SarvikDB {
  tenant(id: string, options?: TermOptions): RumorStore;
  tenantIds(): Promise<string[]>;
  dropTenant(id: string): Promise<void>;
  /** Deletes events from every tenant permanently: writing the same id again stores nothing. */
  forget(ids: readonly string[]): Promise<void>;
  usage(): Promise<DbUsage>;
  readonly kv: SharedKvStore;
  close(): void;
}

/**
 * The event store that the app writes to. It finds the tenant of each event and rejects events that must not be stored.
 */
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
