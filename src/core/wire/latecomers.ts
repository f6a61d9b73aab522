import type { NostrFilter } from '../contracts/events.ts';
import type { RelayUrl } from '../contracts/ids.ts';
import { shapeOf } from './backlog.ts';
import { roundSince } from './round-filters.ts';

/**
 * Channels that were made during an absence, or got new keys, are found only when a relay has already been read. They are
 * read from where it was read first, not from where its cursor is by then.
 */
export class Latecomers {
  readonly #readAuthors = new Map<string, Set<string>>();
  readonly #firstSecs = new Map<string, number>();

  /** Gives authors that have never been read filters of their own. */
  split(relay: RelayUrl, filters: readonly NostrFilter[], nowSecs: number): NostrFilter[] {
    const late = new Map<string, NostrFilter>();
    const others = filters.flatMap((filter) => {
      const { authors, since = 0 } = filter;
      const key = keyOf(relay, filter);
      const firstSecs = this.#firstSecs.get(key) ?? since;
      this.#firstSecs.set(key, firstSecs);
      if (!authors || firstSecs >= since) return [filter];
      const isRead = (author: string) => this.#readAuthors.get(key)?.has(author) ?? false;
      const [known, unknown] = [authors.filter(isRead), authors.filter((author) => !isRead(author))];
      if (unknown.length === 0) return [filter];
      const joined = [...(late.get(key)?.authors ?? []), ...unknown];
      late.set(key, { ...filter, authors: joined, since: roundSince(firstSecs, nowSecs) });
      return known.length > 0 ? [{ ...filter, authors: known }] : [];
    });
    return [...others, ...late.values()];
  }

  noteRead(relay: RelayUrl, filters: readonly NostrFilter[]): void {
    for (const filter of filters) {
      const key = keyOf(relay, filter);
      const read = this.#readAuthors.get(key) ?? new Set();
      this.#readAuthors.set(key, read);
      for (const author of filter.authors ?? []) read.add(author);
    }
  }
}

const keyOf = (relay: RelayUrl, filter: NostrFilter): string => `${relay} ${shapeOf(filter)}`;
