// The events of one tenant in the browser.
import type { NostrEvent, NostrFilter, Rumor } from '../contracts/events.ts';
import type { QueryOptions, RumorStore, SearchTermFn } from '../contracts/store.ts';
import { perfSample, perfTimed } from '../debug/performance-timeline.ts';
import { type CompiledFilter, compileFilter } from './compiled-filter.ts';
import {
  type EventRecord,
  EVENTS,
  newestFirst,
  openEventDatabase,
  termsOf,
  toEventRecord,
  toRumor,
} from './event-layout.ts';
import { committed, keepExisting, requested, SharedConnection } from './idb.ts';
import { nextTask } from './next-task.ts';
import { queryShapeLabel } from './query-shape-label.ts';
import { newestOfEachValue, readNewestOfEachValue } from './read-distinct.ts';
import { countEvents, readEvents } from './read-events.ts';
import { MANY_RECORDS, storeMany } from './store-many.ts';
import { tenantLabel } from './tenants.ts';
import { UnstoredItems } from './unstored-items.ts';
import { WrittenIdSet } from './written-id-set.ts';

const BACKFILL_ROWS = 500;

interface QueuedEvent {
  readonly rumor: Rumor;
  readonly waiters: { readonly resolve: () => void; readonly reject: (error: unknown) => void }[];
}

/** The tenant's marks in the key-value database: whether the search terms of this generation are indexed. */
interface TermMarks {
  readonly isTermed: () => Promise<boolean>;
  readonly setTermed: () => Promise<void>;
}

export class IndexedDBRumorStore implements RumorStore {
  readonly #tenantId: string;
  readonly #label: string;
  readonly #removedAmong: (ids: readonly string[]) => Promise<ReadonlySet<string>>;
  readonly #connection: SharedConnection;
  readonly #written = new WrittenIdSet();
  /**
   * Events that couldn't be stored. They can be read like all others but don't count as stored: a relay may have to
   * send them again.
   */
  readonly #unstored = new UnstoredItems<Rumor>((_, rumor) => this.#addKept([rumor]));
  /** Events waiting for the next flush, with their callers. */
  #gate = new Map<string, QueuedEvent>();
  readonly #flushes = new Set<Promise<void>>();
  #terms: SearchTermFn | undefined;
  #backfill: Promise<void> = Promise.resolve();
  #warm = false;

  constructor(
    databaseName: string,
    tenantId: string,
    removedAmong: (ids: readonly string[]) => Promise<ReadonlySet<string>>,
  ) {
    this.#tenantId = tenantId;
    this.#label = tenantLabel(tenantId);
    this.#removedAmong = removedAmong;
    this.#connection = new SharedConnection(() => openEventDatabase(databaseName));
  }

  /** Makes events searchable by their terms, including stored ones. */
  installTerms(terms: SearchTermFn, marks: TermMarks): void {
    if (this.#terms === terms) return;
    this.#terms = terms;
    // Without the mark the next start tries again.
    this.#backfill = this.#indexTerms(marks).catch(() => {});
  }

  async query(filters: readonly NostrFilter[], { signal }: QueryOptions = {}): Promise<Rumor[]> {
    signal?.throwIfAborted();
    await this.#termsIndexed(filters);
    const rows = await this.#timed('query', () => this.#find(filters, signal));
    perfSample(`shape ${this.#label} ${queryShapeLabel(filters)}`, 0, rows.length, 'rows');
    signal?.throwIfAborted();
    return rows.map(toRumor);
  }

  async count(
    filters: readonly NostrFilter[],
    { signal }: QueryOptions = {},
  ): Promise<{ count: number; approximate: boolean }> {
    signal?.throwIfAborted();
    await this.#termsIndexed(filters);
    const count = await this.#timed('count', async () => {
      const [filter, ...others] = filters.map(compileFilter);
      if (!filter) return 0;
      const db = await this.#connection.get();
      const counted = others.length === 0 ? await countEvents(db, filter) : undefined;
      if (counted === undefined) return (await this.#find(filters, signal)).length;
      const ids = this.#unstored.entries().flatMap(([id, rumor]) => (filter.matches(rumor) ? id : []));
      // Some of them may already have been stored.
      return ids.length > 0 ? counted + ids.length - (await readEvents(db, compileFilter({ ids }))).length : counted;
    });
    return { count, approximate: false };
  }

  async remove(filters: readonly NostrFilter[], { signal }: QueryOptions = {}): Promise<void> {
    signal?.throwIfAborted();
    await this.#termsIndexed(filters);
    // Deleted events may be written again.
    this.#written.clear();
    await this.#timed('remove', async () => {
      // A filter that returns one event per value doesn't determine which events to delete.
      const plain = filters.filter((filter) => compileFilter(filter).search.distinct === undefined);
      const rows = await this.#find(plain, signal);
      await this.#delete(rows.map(({ id }) => id));
    });
    // Again, because of writes that were underway when this began.
    this.#written.clear();
  }

  /** Resolves when the event is stored or needn't be. */
  event(event: Rumor | NostrEvent): Promise<void> {
    if (this.#written.has(event.id)) {
      perfSample(`db.write ${this.#label} (skipped)`, 0, 1, 'events');
      return Promise.resolve();
    }
    return new Promise((resolve, reject) => {
      const waiting = this.#gate.get(event.id);
      if (waiting) {
        waiting.waiters.push({ resolve, reject });
        return;
      }
      this.#gate.set(event.id, { rumor: event, waiters: [{ resolve, reject }] });
      if (this.#gate.size === 1) nextTask(() => this.#startFlush());
    });
  }

  /** Resolves when no write is underway. */
  async quiesce(): Promise<void> {
    this.#startFlush();
    while (this.#flushes.size > 0) await Promise.all(this.#flushes);
  }

  close(): void {
    this.#unstored.end();
    this.#connection.close();
  }

  #startFlush(): void {
    if (this.#gate.size === 0) return;
    const gate = this.#gate;
    this.#gate = new Map();
    const flush = this.#flush(gate).finally(() => this.#flushes.delete(flush));
    this.#flushes.add(flush);
  }

  async #flush(gate: ReadonlyMap<string, QueuedEvent>): Promise<void> {
    const ids = [...gate.keys()];
    try {
      const removed = await this.#removedAmong(ids);
      const rumors = [...gate.values()].map(({ rumor }) => rumor).filter(({ id }) => !removed.has(id));
      const failures = await this.#timed('write', () => this.#addOrHold(rumors), rumors.length);
      for (const [id, { waiters }] of gate) {
        const failed = failures.has(id);
        if (!failed && !removed.has(id)) this.#written.add(id);
        for (const { resolve, reject } of waiters) {
          if (failed) reject(failures.get(id));
          else resolve();
        }
      }
    } catch (error) {
      for (const { waiters } of gate.values()) for (const { reject } of waiters) reject(error);
      return;
    }
    // Some may have been deleted permanently during the write.
    const forgotten = await this.#removedAmong(ids);
    if (forgotten.size > 0) await this.#delete([...forgotten]).catch(() => {});
  }

  async #addOrHold(rumors: readonly Rumor[]): Promise<Map<string, unknown>> {
    try {
      const failures = await this.#add(rumors);
      for (const { id } of rumors) this.#unstored.drop(id);
      return failures;
    } catch (error) {
      this.#unstored.hold(
        rumors.map((rumor) => [rumor.id, rumor]),
        error,
      );
      throw error;
    }
  }

  /** Some may have been deleted permanently since they couldn't be stored. */
  async #addKept(rumors: readonly Rumor[]): Promise<void> {
    const removed = await this.#removedAmong(rumors.map(({ id }) => id));
    await this.#add(rumors.filter(({ id }) => !removed.has(id)));
  }

  /**
   * Adds all events in one transaction. Events never change, so stored ones stay as they are. Returns the errors of
   * events that couldn't be stored, by id.
   */
  async #add(rumors: readonly Rumor[]): Promise<Map<string, unknown>> {
    const failures = new Map<string, unknown>();
    if (rumors.length === 0) return failures;
    if (rumors.length >= MANY_RECORDS) {
      const recordOf = (rumor: Rumor) => ({ value: this.#record(rumor) });
      if (await storeMany(this.#connection.get(), EVENTS, rumors, recordOf)) return failures;
    }
    const { store, done } = await this.#write();
    for (const rumor of rumors) {
      try {
        store.add(this.#record(rumor)).onerror = keepExisting;
      } catch (error) {
        failures.set(rumor.id, error);
      }
    }
    await done;
    return failures;
  }

  async #delete(ids: readonly string[]): Promise<void> {
    if (ids.length === 0) return;
    for (const id of ids) this.#unstored.drop(id);
    const { store, done } = await this.#write();
    for (const id of ids) store.delete(id);
    await done;
  }

  /** Relays can send again what a power failure destroys, so writes don't wait for the disk. */
  async #write(): Promise<{ store: IDBObjectStore; done: Promise<void> }> {
    const db = await this.#connection.get();
    const transaction = db.transaction(EVENTS, 'readwrite', { durability: 'relaxed' });
    return { store: transaction.objectStore(EVENTS), done: committed(transaction) };
  }

  #record(rumor: Rumor): EventRecord {
    return toEventRecord(rumor, this.#terms?.(rumor, this.#tenantId));
  }

  async #find(filters: readonly NostrFilter[], signal?: AbortSignal): Promise<EventRecord[]> {
    const db = await this.#connection.get();
    const lists = await Promise.all(filters.map((filter) => this.#findOne(db, compileFilter(filter), signal)));
    const [only = []] = lists;
    if (lists.length <= 1) return only;
    return [...new Map(lists.flat().map((row) => [row.id, row])).values()].sort(newestFirst);
  }

  async #findOne(db: IDBDatabase, filter: CompiledFilter, signal?: AbortSignal): Promise<EventRecord[]> {
    const { terms, distinct } = filter.search;
    if (!this.#terms && (terms.length > 0 || distinct !== undefined)) return [];
    const accept = terms.length > 0 ? (row: EventRecord) => filter.matchesTerms(termsOf(row)) : undefined;
    if (distinct === undefined) return this.#withUnstored(await readEvents(db, filter, accept, signal), filter, accept);
    return (
      (await readNewestOfEachValue(db, filter, distinct)) ??
      newestOfEachValue(await readEvents(db, { ...filter, limit: Infinity }, accept, signal), distinct, filter.limit)
    );
  }

  #withUnstored(rows: EventRecord[], filter: CompiledFilter, accept?: (row: EventRecord) => boolean): EventRecord[] {
    if (this.#unstored.size === 0 || filter.neverMatch) return rows;
    const unstored = this.#unstored
      .entries()
      .flatMap(([, rumor]) => (filter.matches(rumor) ? this.#record(rumor) : []));
    const all = new Map([...(accept ? unstored.filter(accept) : unstored), ...rows].map((row) => [row.id, row]));
    return [...all.values()].sort(newestFirst).slice(0, filter.limit);
  }

  #termsIndexed(filters: readonly NostrFilter[]): Promise<void> | undefined {
    return filters.some(({ search }) => search) ? this.#backfill : undefined;
  }

  /** Writes every stored event again, with its terms. */
  async #indexTerms({ isTermed, setTermed }: TermMarks): Promise<void> {
    if (await isTermed()) return;
    let after = '';
    for (;;) {
      // Read and written in one transaction, so that an event deleted meanwhile doesn't come back.
      const { store, done } = await this.#write();
      const rows = await requested<EventRecord[]>(store.getAll(IDBKeyRange.lowerBound(after, true), BACKFILL_ROWS));
      for (const row of rows) store.put(this.#record(row));
      await done;
      after = rows.at(-1)?.id ?? '';
      if (rows.length < BACKFILL_ROWS) break;
    }
    await setTermed();
  }

  /** The first operation also opens the database, so it is measured under its own label. */
  async #timed<T>(operation: string, run: () => Promise<T>, units?: number): Promise<T> {
    const label = `db.${operation} ${this.#label}${this.#warm ? '' : ' (cold)'}`;
    try {
      return await perfTimed(label, run, units === undefined ? undefined : () => units);
    } finally {
      this.#warm = true;
    }
  }
}
