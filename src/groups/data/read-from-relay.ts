import type { QueryClient } from '@tanstack/react-query';
import type { NostrFilter, Rumor } from '#src/core/contracts/events.ts';
import type { RelayUrl } from '#src/core/contracts/ids.ts';
import type { RelayPool } from '#src/core/contracts/relay.ts';
import type { EventStore } from '#src/core/contracts/store.ts';
import { DELETION_KIND } from '#src/core/nostr/kinds.ts';
import { editionAddress } from '#src/core/relay/newest-editions.ts';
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
  /** The relay's answer is all there is: what it no longer has is gone. Else what the device knows stays. */
  readonly isWhole: boolean;
  /** Along with what deletes some of them. Their relay sends those no more, and the device still has them. */
  readonly withDeletions?: boolean | undefined;
  readonly queryClient: QueryClient;
  readonly queryKey: readonly unknown[];
  readonly signal: AbortSignal;
}

/** What the device has stands there until the relay has answered, and stays when it does not. It never fails. */
export async function readFromRelay(reading: RelayReading): Promise<readonly Rumor[]> {
  const { filter, isWhole, nostr, queryClient, queryKey, relay, signal } = reading;
  const stored = await readKnown(reading);
  const known = () => queryClient.getQueryData<readonly Rumor[]>(queryKey);
  if (stored.length > 0 && !known() && !signal.aborted) queryClient.setQueryData(queryKey, stored);
  try {
    const found = await nostr.relay(relay).query([filter], { signal, timeoutMs: READ_TIMEOUT_MS });
    const answer = withoutAhead(found);
    const events = isWhole && found.length < (filter.limit ?? Infinity) ? answer : joinAnswer(answer, stored);
    await keepOnly(reading, stored, events);
    return events;
  } catch {
    return known() ?? stored;
  }
}

/**
 * Each event once, and of those that replace each other the newest. The relay's come first: of two in one second it has
 * kept the right one.
 */
const joinAnswer = (answer: readonly Rumor[], stored: readonly Rumor[]): readonly Rumor[] => [
  ...newestBy(
    [...answer, ...withoutWronglyDated(stored, answer)],
    (event) => editionAddress(event) ?? event.id,
  ).values(),
];

/** Adds what the live subscription has brought to the device since, so a busy group costs its relay nothing. */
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

/** Nothing when the device can't tell: the relay is asked as well. */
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
 * Takes from the device what it has `stored` and nobody needs any more. A group's list of members is written anew with
 * each of them, and can be long. What stays by mistake is found with the next answer.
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
