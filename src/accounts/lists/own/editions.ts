// Replaceable events (NIP-01): of an author's events of one kind, only the newest edition is valid.
import type { Rumor } from '#src/core/contracts/events.ts';
import type { EventStore } from '#src/core/contracts/store.ts';
import { newerFirst } from '#src/core/relay/newest-editions.ts';

export type Edition = Pick<Rumor, 'id' | 'created_at'>;

/** Whether `a` replaces `b`. */
export const isNewerReplaceable = (a: Edition, b: Edition | undefined): boolean => !b || newerFirst(a, b) < 0;

export const pickNewestReplaceable = <Event extends Rumor>(
  events: readonly Event[],
  pubkey: string,
  kind: number,
): Event | undefined => editionsOf(events, pubkey, kind)[0];

/** Newest first, without duplicates. */
export const editionsOf = <Event extends Rumor>(events: readonly Event[], pubkey: string, kind: number): Event[] => [
  ...new Map(
    events
      .filter((event) => event.pubkey === pubkey && event.kind === kind)
      .toSorted(newerFirst)
      .map((event) => [event.id, event]),
  ).values(),
];

const DAY_SECS = 86_400;
/** Most relays refuse events that are more than three years old, some refuse those that are a day old. */
const AGES_SECS = [1_000 * DAY_SECS, 100 * DAY_SECS, 10 * DAY_SECS, DAY_SECS, 3_600, 300];

/**
 * Possible timestamps for the next edition, best first; the others are for relays that refuse it. A silent relay may
 * have an edition that is newer than all known ones. So ours gets a timestamp right after the one it is based on, and a
 * first edition gets one long ago. The other edition then wins when its relay is back, instead of being replaced
 * unseen, and a relay that is gone for good doesn't prevent changes.
 */
export function nextEditionDates(
  newest: Edition | undefined,
  isComplete: boolean,
  nowSecs: number,
): readonly [number, ...number[]] {
  if (isComplete) return [Math.max(nowSecs, (newest?.created_at ?? 0) + 1)];
  const [longAgo = nowSecs, ...later] = AGES_SECS.map((age) => nowSecs - age);
  const first = newest ? newest.created_at + 1 : longAgo;
  return [first, ...later.filter((secs) => secs > first)];
}

export const nextEditionSecs = (...args: Parameters<typeof nextEditionDates>): number => nextEditionDates(...args)[0];

/** An author's events on this device. Never rejects; `available` shows whether the store could be read. */
export async function queryStoreByAuthor(
  store: Promise<EventStore>,
  pubkey: string,
  kinds: readonly number[],
  signal?: AbortSignal,
): Promise<{ readonly events: readonly Rumor[]; readonly available: boolean }> {
  try {
    return { events: await (await store).query([{ authors: [pubkey], kinds }], { signal }), available: true };
  } catch {
    return { events: [], available: false };
  }
}
