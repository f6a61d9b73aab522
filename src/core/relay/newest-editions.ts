import { isAddressableKind, isReplaceableKind } from 'nostr-tools/kinds';
import type { Rumor } from '../contracts/events.ts';

type Edition = Pick<Rumor, 'id' | 'created_at'>;
type Addressed = Pick<Rumor, 'kind' | 'pubkey'> & { readonly tags: readonly (readonly string[])[] };

/** The order in which relays send events: newest first; on equal timestamps the lower id first (NIP-01). */
export const newerFirst = (a: Edition, b: Edition): number =>
  b.created_at - a.created_at || (a.id < b.id ? -1 : a.id > b.id ? 1 : 0);

/** Newest first, without duplicates. Of a replaceable event, only the current edition stays. */
export function newestEditions<Event extends Rumor>(events: Iterable<Event>): Event[] {
  const editions = new Map<string, Event>();
  for (const event of events) {
    const key = editionAddress(event) ?? event.id;
    const known = editions.get(key);
    if (!known || newerFirst(event, known) < 0) editions.set(key, event);
  }
  return [...editions.values()].toSorted(newerFirst);
}

/** Equal for all editions of a replaceable event; undefined for other events. */
export function editionAddress({ kind, pubkey, tags }: Addressed): string | undefined {
  if (isReplaceableKind(kind)) return `${kind}:${pubkey}`;
  if (isAddressableKind(kind)) return `${kind}:${pubkey}:${tags.find(([name]) => name === 'd')?.[1] ?? ''}`;
  return undefined;
}
