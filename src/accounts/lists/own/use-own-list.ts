import { skipToken, useQuery, useQueryClient } from '@tanstack/react-query';
import type { Rumor } from '#src/core/contracts/events.ts';
import { useListAccess } from './use-list-access.ts';
import type { ListAccess } from './read-list.ts';

const STALE_MS = 60_000;

export interface ListData {
  readonly event: Rumor | null;
}

/** The data that the screens show of a list. */
export interface ListCache<Data> {
  get(): Data | undefined;
  /** Call it with `isComplete: false` if some relays haven't answered. The list is then read again soon. */
  set(data: Data, isComplete: boolean): void;
}

type LoadList<Data> = (access: ListAccess, cached: Data | undefined, signal: AbortSignal) => Promise<Data>;

/** One of the signed-in account's lists, and what is needed to change it. */
export function useOwnList<Data extends ListData>(
  keyOf: (pubkey?: string) => readonly unknown[],
  load: LoadList<Data>,
) {
  const access = useListAccess();
  const queryClient = useQueryClient();
  const queryKey = keyOf(access?.user.pubkey);
  const cache: ListCache<Data> = {
    get: () => queryClient.getQueryData<Data>(queryKey),
    set: (data, isComplete) => {
      queryClient.setQueryData<Data>(queryKey, () => data);
      if (!isComplete) void queryClient.invalidateQueries({ queryKey });
    },
  };
  const { data, isLoading, refetch } = useQuery<Data>({
    queryKey,
    queryFn: access ? ({ signal }) => load(access, cache.get(), signal) : skipToken,
    staleTime: STALE_MS,
  });
  return { access, cache, data, isLoading, refetch };
}
