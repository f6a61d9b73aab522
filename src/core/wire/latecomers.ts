import type { NostrFilter } from '../contracts/events.ts';
import type { RelayUrl } from '../contracts/ids.ts';
import { followedIn, shapeOf, withFollowed } from './followed-in-filter.ts';
import { roundSince } from './round-filters.ts';

/**
 * Channels and groups that were created or got new keys during an absence are only discovered after a relay has already
 * been read. They are read from where that relay was first read, not from its current cursor.
 */
export class Latecomers {
  readonly #read = new Map<string, Set<string>>();
  readonly #firstSecs = new Map<string, number>();

  /** Moves authors and groups that have never been read to filters of their own. */
  split(relay: RelayUrl, filters: readonly NostrFilter[], nowSecs: number): NostrFilter[] {
    const late = new Map<string, NostrFilter>();
    const others = filters.flatMap((filter) => {
      const { since = 0 } = filter;
      const followed = followedIn(filter);
      const key = keyOf(relay, filter);
      const firstSecs = this.#firstSecs.get(key) ?? since;
      this.#firstSecs.set(key, firstSecs);
      if (!followed || firstSecs >= since) return [filter];
      const isRead = (value: string) => this.#read.get(key)?.has(value) ?? false;
      const [known, unknown] = [followed.filter(isRead), followed.filter((value) => !isRead(value))];
      if (unknown.length === 0) return [filter];
      const joined = [...(followedIn(late.get(key) ?? {}) ?? []), ...unknown];
      late.set(key, { ...withFollowed(filter, joined), since: roundSince(firstSecs, nowSecs) });
      return known.length > 0 ? [withFollowed(filter, known)] : [];
    });
    return [...others, ...late.values()];
  }

  noteRead(relay: RelayUrl, filters: readonly NostrFilter[]): void {
    for (const filter of filters) {
      const key = keyOf(relay, filter);
      const read = this.#read.get(key) ?? new Set();
      this.#read.set(key, read);
      for (const value of followedIn(filter) ?? []) read.add(value);
    }
  }
}

const keyOf = (relay: RelayUrl, filter: NostrFilter): string => `${relay} ${shapeOf(filter)}`;
