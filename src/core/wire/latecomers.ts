import { getActivePubkey } from '../config/active-account.ts';
import type { NostrFilter } from '../contracts/events.ts';
import type { RelayUrl } from '../contracts/ids.ts';
import { groupBy } from '../group-by.ts';
import { isAccountAccepted } from '../relay/account-logins.ts';
import { hasRelayHabit } from '../relay/relay-habits.ts';
import { followedIn, shapeOf, withFollowed } from './followed-in-filter.ts';
import { roundSince } from './round-filters.ts';
import { forgetHiddenStreams, hiddenStreams, noteHiddenStreams } from './wire-cursors.ts';

/**
 * Channels and groups that were created or got new keys during an absence are only discovered after a relay has already
 * been read, and streams that it has hidden are only shown after their login. They are read from where that relay was
 * first read, not from its current cursor.
 */
export class Latecomers {
  readonly #read = new Map<string, Set<string>>();
  readonly #firstSecs = new Map<string, number>();

  /** Moves authors and groups that have never been read to filters of their own. */
  split(relay: RelayUrl, filters: readonly NostrFilter[], nowSecs: number): NostrFilter[] {
    const late = new Map<string, NostrFilter & { readonly since: number }>();
    const areGroupsWaiting = hasWaitingGroups(relay, filters);
    const others = filters.flatMap((filter) => {
      const hidden = filter['#h'] && areGroupsWaiting ? {} : hiddenStreams(relay);
      const { since = 0 } = filter;
      const followed = followedIn(filter);
      const key = keyOf(relay, filter);
      const firstSecs = this.#firstSecs.get(key) ?? since;
      this.#firstSecs.set(key, firstSecs);
      if (!followed) return [filter];
      const isRead = (value: string) => this.#read.get(key)?.has(value) ?? false;
      const sinceOf = (value: string) => Math.min(hidden[value] ?? Infinity, isRead(value) ? Infinity : firstSecs);
      const unread = followed.filter((value) => sinceOf(value) < since);
      if (unread.length === 0) return [filter];
      const before = late.get(key);
      const joined = [...(followedIn(before ?? {}) ?? []), ...unread];
      const oldestSecs = roundSince(Math.min(...unread.map(sinceOf)), nowSecs);
      late.set(key, { ...withFollowed(filter, joined), since: Math.min(before?.since ?? Infinity, oldestSecs) });
      const rest = followed.filter((value) => sinceOf(value) >= since);
      return rest.length > 0 ? [withFollowed(filter, rest)] : [];
    });
    return [...others, ...late.values()];
  }

  /** The relay turns out to have hidden events, so everything that counts as read is read again. */
  refute(relay: RelayUrl): void {
    for (const [key, read] of this.#read) {
      if (key.startsWith(`${relay} `)) noteHiddenStreams(relay, [...read], this.#firstSecs.get(key) ?? 0);
    }
  }

  /** `lacked`: the streams and the account, if the relay hasn't accepted their logins. */
  noteRead(relay: RelayUrl, filters: readonly NostrFilter[], lacked: ReadonlySet<string>): void {
    for (const filter of filters) {
      const key = keyOf(relay, filter);
      const read = this.#read.get(key) ?? new Set();
      this.#read.set(key, read);
      const followed = followedIn(filter) ?? [];
      const unread = new Set(hiddenIn(relay, filter, lacked));
      for (const value of followed) read.add(value);
      noteHiddenStreams(relay, [...unread], this.#firstSecs.get(key) ?? filter.since ?? 0);
      forgetHiddenStreams(
        relay,
        followed.filter((value) => !unread.has(value)),
      );
    }
  }
}

/** The streams and groups in a filter that the relay may hide because it lacks these logins. */
export function hiddenIn(relay: RelayUrl, filter: NostrFilter, lacked: ReadonlySet<string>): readonly string[] {
  const followed = followedIn(filter) ?? [];
  const account = getActivePubkey();
  // Once the relay has refused the account, its groups are as complete as they can be.
  const areGroupsHidden =
    !filter.authors && account !== null && lacked.has(account) && isAccountAccepted(relay) !== false;
  return areGroupsHidden ? followed : followed.filter((value) => lacked.has(value));
}

/**
 * Whether there are hidden groups that are only read again once the relay has accepted the account. Before that, it would
 * send what it shows to everybody on each visit.
 */
export function hasWaitingGroups(relay: RelayUrl, filters: readonly NostrFilter[]): boolean {
  const hidden = hiddenStreams(relay);
  const isLoginOpen = hasRelayHabit(relay, 'asks') && isAccountAccepted(relay) === undefined;
  return isLoginOpen && filters.some((filter) => filter['#h']?.some((group) => hidden[group] !== undefined));
}

/** For relays that refuse longer requests: reads the latecomers together with others, from where they begin. */
export function withoutLatecomers(filters: readonly NostrFilter[]): NostrFilter[] {
  return [...groupBy(filters, shapeOf).values()].flatMap((alike) => {
    if (alike.some((filter) => !followedIn(filter))) return alike;
    const since = Math.min(...alike.map((filter) => filter.since ?? 0));
    return [{ ...withFollowed(alike[0]!, [...new Set(alike.flatMap((filter) => followedIn(filter)!))]), since }];
  });
}

const keyOf = (relay: RelayUrl, filter: NostrFilter): string => `${relay} ${shapeOf(filter)}`;
