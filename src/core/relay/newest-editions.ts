import { isAddressableKind, isReplaceableKind } from 'nostr-tools/kinds';
import type { Rumor } from '../contracts/events.ts';

type Edition = Pick<Rumor, 'id' | 'created_at'>;

/** The order in which relays send: newest first, in one second the lower id first (NIP-01). */
export const newerFirst = (a: Edition, b: Edition): number =>
  b.created_at - a.created_at || (a.id < b.id ? -1 : a.id > b.id ? 1 : 0);

/** Newest first, each event once, and of replaceable events the edition that holds. */
export function newestEditions<Event extends Rumor>(events: Iterable<Event>): Event[] {
  const editions = new Map<string, Event>();
  for (const event of events) {
    const key = editionKey(event);
    const known = editions.get(key);
    if (!known || newerFirst(event, known) < 0) editions.set(key, event);
  }
  return [...editions.values()].toSorted(newerFirst);
}

/** Shared by all editions of a replaceable event; every other event has its own. */
function editionKey({ id, kind, pubkey, tags }: Rumor): string {
  if (isReplaceableKind(kind)) return `${kind}:${pubkey}`;
  if (isAddressableKind(kind)) return `${kind}:${pubkey}:${tags.find(([name]) => name === 'd')?.[1] ?? ''}`;
  return id;
}
