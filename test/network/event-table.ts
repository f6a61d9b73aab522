import type { NostrEvent, NostrFilter } from '#src/core/contracts/events.ts';

/** Newest first. If two are from the same second, the one with the lower id comes first (NIP-01). */
export const compareEvents = (a: NostrEvent, b: NostrEvent): number =>
  b.created_at - a.created_at || (a.id < b.id ? -1 : a.id > b.id ? 1 : 0);

type Matcher = (event: NostrEvent) => boolean;

/** Prepares a filter for testing many events. Ignores `limit`. */
export function compileFilter(filter: NostrFilter): Matcher {
  const ids = filter.ids && new Set(filter.ids);
  const authors = filter.authors && new Set(filter.authors);
  const kinds = filter.kinds && new Set(filter.kinds);
  const tags = tagFilters(filter).map(([name, values]) => [name, new Set(values)] as const);
  const words = searchWords(filter.search);
  return (event) =>
    (!ids || ids.has(event.id)) &&
    (!authors || authors.has(event.pubkey)) &&
    (!kinds || kinds.has(event.kind)) &&
    (filter.since === undefined || event.created_at >= filter.since) &&
    (filter.until === undefined || event.created_at <= filter.until) &&
    tags.every(([name, values]) => event.tags.some((tag) => tag[0] === name && values.has(tag[1] ?? ''))) &&
    (words.length === 0 || containsWords(event, words));
}

const tagFilters = (filter: NostrFilter): [name: string, values: readonly string[]][] =>
  Object.entries(filter).flatMap(([key, values]) =>
    key.startsWith('#') && Array.isArray(values) ? [[key.slice(1), values as readonly string[]]] : [],
  );

/** Without extensions such as `language:en`, which a relay should ignore if it doesn't support them (NIP-50). */
const searchWords = (search = ''): string[] =>
  search
    .toLowerCase()
    .split(/\s+/)
    .filter((word) => word !== '' && !/^[a-z]+:/.test(word));

function containsWords(event: NostrEvent, words: readonly string[]): boolean {
  const text = (event.kind === 0 ? profileText(event.content) : event.content).toLowerCase();
  return words.every((word) => text.includes(word));
}

function profileText(content: string): string {
  try {
    const { name, display_name, about, nip05 } = JSON.parse(content) as Record<string, unknown>;
    return [name, display_name, about, nip05].filter((value) => typeof value === 'string').join('\n');
  } catch {
    return '';
  }
}

/**
 * Events in memory, indexed by id, author, kind and one-letter tags. Every list is sorted oldest first, because nearly
 * every new event is the newest and is then simply appended.
 */
export class EventTable {
  readonly #byId = new Map<string, NostrEvent>();
  readonly #all: NostrEvent[] = [];
  readonly #lists = new Map<string, NostrEvent[]>();

  get(id: string): NostrEvent | undefined {
    return this.#byId.get(id);
  }

  add(event: NostrEvent): void {
    if (this.#byId.has(event.id)) return;
    this.#byId.set(event.id, event);
    insert(this.#all, event);
    for (const key of listKeys(event)) {
      const list = this.#lists.get(key);
      if (list) insert(list, event);
      else this.#lists.set(key, [event]);
    }
  }

  remove(event: NostrEvent): void {
    if (!this.#byId.delete(event.id)) return;
    this.#all.splice(position(this.#all, event), 1);
    for (const key of listKeys(event)) {
      const list = this.#lists.get(key);
      if (!list) continue;
      list.splice(position(list, event), 1);
      if (list.length === 0) this.#lists.delete(key);
    }
  }

  clear(): void {
    this.#byId.clear();
    this.#lists.clear();
    this.#all.length = 0;
  }

  /** The newest `limit` events that match the filter and for which `allowed` returns true, newest first. */
  query(filter: NostrFilter, limit = Infinity, allowed: Matcher = () => true): NostrEvent[] {
    const matches = compileFilter(filter);
    const found = new Map<string, NostrEvent>();
    for (const list of this.#shortestLists(filter)) {
      let taken = 0;
      for (let i = endOf(list, filter.until) - 1; i >= 0 && taken < limit; i--) {
        const event = list[i]!;
        if (filter.since !== undefined && event.created_at < filter.since) break;
        if (!matches(event) || !allowed(event)) continue;
        found.set(event.id, event);
        taken++;
      }
    }
    return [...found.values()].toSorted(compareEvents).slice(0, limit);
  }

  /**
   * For each field of the filter, there are lists that contain all possible matches. Returns those of the field with
   * the fewest events.
   */
  #shortestLists(filter: NostrFilter): readonly (readonly NostrEvent[])[] {
    if (filter.ids) return filter.ids.flatMap((id) => this.#byId.get(id) ?? []).map((event) => [event]);
    const fields: [name: string, values: readonly (string | number)[] | undefined][] = [
      ['author', filter.authors],
      ['kind', filter.kinds],
      ...tagFilters(filter),
    ];
    let best: readonly (readonly NostrEvent[])[] = [this.#all];
    for (const [name, values] of fields) {
      if (!values) continue;
      const lists = [...new Set(values)].flatMap((value) => {
        const list = this.#lists.get(`${name} ${value}`);
        return list ? [list] : [];
      });
      if (countEvents(lists) < countEvents(best)) best = lists;
    }
    return best;
  }
}

const countEvents = (lists: readonly (readonly NostrEvent[])[]): number =>
  lists.reduce((count, list) => count + list.length, 0);

const listKeys = (event: NostrEvent): ReadonlySet<string> =>
  new Set([
    `author ${event.pubkey}`,
    `kind ${event.kind}`,
    ...event.tags.filter(([name]) => name?.length === 1).map(([name, value = '']) => `${name} ${value}`),
  ]);

/** The index of `event` in a list that is sorted oldest first, or the index at which to insert it. */
function position(list: readonly NostrEvent[], event: NostrEvent): number {
  let low = 0;
  let high = list.length;
  while (low < high) {
    const middle = (low + high) >>> 1;
    if (compareEvents(list[middle]!, event) > 0) low = middle + 1;
    else high = middle;
  }
  return low;
}

function insert(list: NostrEvent[], event: NostrEvent): void {
  const last = list.at(-1);
  if (!last || compareEvents(last, event) > 0) list.push(event);
  else list.splice(position(list, event), 0, event);
}

/** How many events in the list are no newer than `until`. */
function endOf(list: readonly NostrEvent[], until = Infinity): number {
  let low = 0;
  let high = list.length;
  while (low < high) {
    const middle = (low + high) >>> 1;
    if (list[middle]!.created_at <= until) low = middle + 1;
    else high = middle;
  }
  return low;
}
