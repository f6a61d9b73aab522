import { useQueryClient } from '@tanstack/react-query';
import { useEffect, useEffectEvent } from 'react';
import { deviceMs } from '../clock.ts';
import type { NostrFilter, Rumor } from '../contracts/events.ts';
import { useEventStore } from '../store/use-event-store.tsx';

const RECENT_MS = 60_000;

interface LocalStoreSeed<Data> {
  /** Without a key nothing is read. */
  readonly queryKey: readonly unknown[] | undefined;
  readonly filter: NostrFilter;
  readonly toData: (event: Rumor) => Data;
  /** The event from which cached data was made. */
  readonly getEvent: (data: Data) => Rumor | undefined;
}

/** Writes stored data to a query's cache if it is newer, so that a screen needn't wait for relays. */
export function useLocalStoreSeed<Data>({ queryKey, filter, toData, getEvent }: LocalStoreSeed<Data>): void {
  const queryClient = useQueryClient();
  const eventStore = useEventStore();
  const keyText = queryKey && JSON.stringify(queryKey);

  const seed = useEffectEvent(async (signal: AbortSignal) => {
    if (!queryKey) return;
    const { dataUpdatedAt = 0 } = queryClient.getQueryState(queryKey) ?? {};
    if (deviceMs() - dataUpdatedAt < RECENT_MS) return;
    const [stored] = await (await eventStore).query([filter], { signal });
    if (!stored || signal.aborted) return;
    const data = queryClient.getQueryData<Data>(queryKey);
    const known = data === undefined ? undefined : getEvent(data);
    if (!known || known.created_at < stored.created_at) queryClient.setQueryData(queryKey, toData(stored));
  });

  useEffect(() => {
    const left = new AbortController();
    seed(left.signal).catch(() => {}); // The relays are queried in any case.
    return () => left.abort();
  }, [keyText, eventStore]);
}
