import type { NostrEvent, NostrFilter } from '#src/core/contracts/events.ts';
import { compareEvents, EventTable } from './event-table.ts';

/** The kinds of community wraps: stored and ephemeral ones. */
export const WRAP_KINDS: ReadonlySet<number> = new Set([1_059, 21_059]);

export const recipientsOf = (event: NostrEvent): string[] =>
  event.tags.filter(([name]) => name === 'p').map(([, pubkey = '']) => pubkey);

/**
 * A relay's stored events. It keeps only the latest version of replaceable events (NIP-01), and none that are deleted
 * (NIP-09) or expired (NIP-40).
 */
export class RelayStore {
  readonly #table = new EventTable();
  readonly #editions = new Map<string, NostrEvent>();
  /**
   * The times of deletions, by "AUTHOR TARGET". The target is an event's id or an address. A deletion covers events up
   * to its time.
   */
  readonly #deletions = new Map<string, number>();

  /** Returns the reason if the event isn't accepted. */
  add(event: NostrEvent, nowSecs: number): string | undefined {
    if (this.#table.get(event.id)) return 'duplicate: already here';
    if (isExpired(event, nowSecs)) return 'invalid: expired';
    if (this.#isDeleted(event)) return 'blocked: deleted';
    if (isEphemeral(event.kind)) return undefined;
    const address = addressOf(event);
    const current = address === undefined ? undefined : this.#editions.get(address);
    if (current && compareEvents(current, event) < 0) return 'duplicate: a newer edition is here';
    if (current) this.#table.remove(current);
    if (address !== undefined) this.#editions.set(address, event);
    if (event.kind === 5) this.#applyDeletion(event);
    this.#table.add(event);
    return undefined;
  }

  /** Events that match any of the filters, newest first. `maxEvents` applies to each filter. */
  query(
    filters: readonly NostrFilter[],
    maxEvents: number,
    nowSecs: number,
    mayRead: (event: NostrEvent) => boolean,
  ): NostrEvent[] {
    const allowed = (event: NostrEvent) => !isExpired(event, nowSecs) && mayRead(event);
    const found = filters.flatMap((filter) =>
      this.#table.query(filter, Math.min(filter.limit ?? Infinity, maxEvents), allowed),
    );
    return filters.length === 1 ? found : [...new Set(found)].toSorted(compareEvents);
  }

  get(id: string): NostrEvent | undefined {
    return this.#table.get(id);
  }

  /** Deletes the event, and refuses it from now on. */
  remove(event: NostrEvent): void {
    this.#deletions.set(`${event.pubkey} ${event.id}`, Infinity);
    this.#drop(event);
  }

  clear(): void {
    this.#table.clear();
    this.#editions.clear();
    this.#deletions.clear();
  }

  #applyDeletion(deletion: NostrEvent): void {
    for (const [name, value = ''] of deletion.tags) {
      if (name !== 'e' && name !== 'a') continue;
      const key = `${deletion.pubkey} ${value}`;
      const untilSecs = name === 'e' ? Infinity : deletion.created_at;
      this.#deletions.set(key, Math.max(untilSecs, this.#deletions.get(key) ?? 0));
      const target = name === 'e' ? this.#table.get(value) : this.#editions.get(value);
      if (target && this.#isDeleted(target)) this.#drop(target);
    }
  }

  #drop(event: NostrEvent): void {
    this.#table.remove(event);
    const address = addressOf(event);
    if (address !== undefined && this.#editions.get(address) === event) this.#editions.delete(address);
  }

  #isDeleted(event: NostrEvent): boolean {
    if (event.kind === 5) return false;
    // Wraps are signed with shared or throwaway keys, so the recipients in their "p" tags may delete them too (NIP-59).
    const owners = WRAP_KINDS.has(event.kind) ? [event.pubkey, ...recipientsOf(event)] : [event.pubkey];
    return owners.some((owner) =>
      [event.id, addressOf(event)].some((what) => (this.#deletions.get(`${owner} ${what}`) ?? -1) >= event.created_at),
    );
  }
}

const isEphemeral = (kind: number): boolean => kind >= 20_000 && kind < 30_000;

/** The address of a replaceable event, of which only the latest version is stored. Undefined for other events. */
function addressOf({ kind, pubkey, tags }: NostrEvent): string | undefined {
  if (kind === 0 || kind === 3 || (kind >= 10_000 && kind < 20_000)) return `${kind}:${pubkey}:`;
  if (kind >= 30_000 && kind < 40_000) return `${kind}:${pubkey}:${tags.find(([name]) => name === 'd')?.[1] ?? ''}`;
  return undefined;
}

function isExpired(event: NostrEvent, nowSecs: number): boolean {
  const expiration = event.tags.find(([name]) => name === 'expiration')?.[1];
  return expiration !== undefined && Number(expiration) <= nowSecs;
}
