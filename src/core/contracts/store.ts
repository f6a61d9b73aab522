// The device database: events by tenant, small values by key.
import type { NostrEvent, NostrFilter, Rumor } from './events.ts';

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

export type KvSelector =
  | { readonly prefix: string }
  | { readonly start: string; readonly end: string }
  | { readonly prefix: string; readonly start: string }
  | { readonly prefix: string; readonly end: string };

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
