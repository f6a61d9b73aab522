import type { QueryClient } from '@tanstack/react-query';
import type { NostrEvent, NostrFilter, Rumor } from '#src/core/contracts/events.ts';
import type { RelayUrl } from '#src/core/contracts/ids.ts';
import type { RelayClient, RelayPool } from '#src/core/contracts/relay.ts';
import type { EventStore } from '#src/core/contracts/store.ts';
import { DELETION_KIND } from '#src/core/nostr/kinds.ts';
import { editionAddress, newestEditions } from '#src/core/relay/newest-editions.ts';
import { collectUntilEose } from '#src/core/relay/relay-set-query.ts';
import { DELETE_GROUP_EVENT_KIND } from '../model/group-kinds.ts';
import { newestBy } from '../model/newest-by.ts';
import { withoutAhead, withoutWronglyDated } from './dated-ahead.ts';

export const READ_TIMEOUT_MS = 8_000;

export interface RelayReader {
  readonly nostr: Pick<RelayPool, 'relay'>;
  readonly eventStore: Promise<EventStore>;
  readonly relay: RelayUrl;
}

export interface RelayReading extends RelayReader {
  readonly filter: NostrFilter;
  /**
   * Whether the relay's answer is complete, so that events missing in it are gone. Otherwise stored events are kept.
   */
  readonly isWhole: boolean;
  /**
   * Also reads deletions from the device. The relay no longer sends deleted events, but the device may still have them.
   */
  readonly withDeletions?: boolean | undefined;
  readonly queryClient: QueryClient;
  readonly queryKey: readonly unknown[];
  readonly signal: AbortSignal;
}

/** Shows the stored events until the relay has answered, and keeps them if it doesn't. Never rejects. */
export async function readFromRelay(reading: RelayReading): Promise<readonly Rumor[]> {
  const { filter, isWhole, nostr, queryClient, queryKey, relay, signal } = reading;
  const stored = await readKnown(reading);
  const known = () => queryClient.getQueryData<readonly Rumor[]>(queryKey);
  if (stored.length > 0 && !known() && !signal.aborted) queryClient.setQueryData(queryKey, stored);
  try {
    const { events: found, mayLackSome } = await askGroupRelay(nostr.relay(relay), [filter], signal);
    const answer = withoutAhead(found);
    const isLast = isWhole && !mayLackSome && found.length < (filter.limit ?? Infinity);
    const events = isLast ? answer : joinAnswer(answer, stored);
    await keepOnly(reading, stored, events);
    return events;
  } catch {
    return known() ?? stored;
  }
}

/** `mayLackSome`: the account's login isn't settled yet, and the relay hides some groups from strangers. */
export async function askGroupRelay(
  relay: RelayClient,
  filters: readonly NostrFilter[],
  signal: AbortSignal,
): Promise<{ readonly events: readonly NostrEvent[]; readonly mayLackSome: boolean }> {
  let mayLackSome = false;
  const onHidden = () => {
    mayLackSome = true;
  };
  const events = await collectUntilEose(relay, filters, { signal, timeoutMs: READ_TIMEOUT_MS, onHidden });
  return { events: newestEditions(events), mayLackSome };
}

/**
 * Removes duplicates and old versions of replaceable events. The relay's events come first: if two have the same date,
 * it has kept the right one.
 */
const joinAnswer = (answer: readonly Rumor[], stored: readonly Rumor[]): readonly Rumor[] => [
  ...newestBy(
    [...answer, ...withoutWronglyDated(stored, answer)],
    (event) => editionAddress(event) ?? event.id,
  ).values(),
];

/** Adds events that the live subscription has stored since, so that busy groups don't cause requests to their relay. */
export async function addStored({
  queryClient,
  queryKey,
  ...reading
}: Omit<RelayReading, 'isWhole' | 'nostr' | 'signal'>): Promise<void> {
  const stored = await readKnown(reading);
  const ids = new Set(stored.map(({ id }) => id));
  queryClient.setQueryData<readonly Rumor[]>(
    queryKey,
    (known) => known && [...stored, ...known.filter(({ id }) => !ids.has(id))],
  );
}

async function readKnown({
  filter,
  withDeletions = false,
  ...place
}: Pick<RelayReading, 'eventStore' | 'filter' | 'relay' | 'withDeletions'>): Promise<readonly Rumor[]> {
  const events = await readStored(place, [filter]);
  if (!withDeletions || events.length === 0) return events;
  const kinds = [DELETION_KIND, DELETE_GROUP_EVENT_KIND];
  return [...events, ...(await readStored(place, [{ kinds, '#e': events.map(({ id }) => id) }]))];
}

/** Empty when the store can't be read, since the relay is queried as well. */
export async function readStored(
  { eventStore, relay }: Pick<RelayReader, 'eventStore' | 'relay'>,
  filters: readonly NostrFilter[],
): Promise<readonly Rumor[]> {
  if (filters.length === 0) return [];
  try {
    return withoutAhead(await (await eventStore).query(filters, { relay }));
  } catch {
    return [];
  }
}

/**
 * Deletes those `stored` events from the device that aren't `needed` any more. For example, a group's member list is
 * replaced with each new member, and can be long. If deleting fails, the next answer tries again.
 */
export async function keepOnly(
  { eventStore, relay }: Pick<RelayReader, 'eventStore' | 'relay'>,
  stored: readonly Rumor[],
  needed: readonly Rumor[],
): Promise<void> {
  const kept = new Set(needed.map(({ id }) => id));
  const ids = stored.flatMap(({ id }) => (kept.has(id) ? [] : id));
  if (ids.length === 0) return;
  await eventStore.then((store) => store.remove([{ ids }], { relay })).catch(() => {});
}
