import type { Rumor } from '#src/core/contracts/events.ts';

/** The newest event of each key; of several with the same date, the first. Events without a key are left out. */
export function newestBy<Event extends Pick<Rumor, 'created_at'>, Key>(
  events: readonly Event[],
  keyOf: (event: Event) => Key | undefined,
): Map<Key, Event> {
  const newest = new Map<Key, Event>();
  for (const event of events) {
    const key = keyOf(event);
    if (key === undefined) continue;
    const known = newest.get(key);
    if (!known || event.created_at > known.created_at) newest.set(key, event);
  }
  return newest;
}

export const newestOf = <Event extends Pick<Rumor, 'created_at'>>(events: readonly Event[]): Event | undefined =>
  newestBy(events, () => true).get(true);
