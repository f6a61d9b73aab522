import type { QueryClient, QueryKey } from '@tanstack/react-query';
import { sleep, steadyMs } from '#src/core/clock.ts';
import type { ChannelId } from '#src/core/contracts/ids.ts';

const REREAD_MS = 250;
/** Pauses for this many times the duration of a read, so that a page spends at most a fifth of its time on this. */
const REST_FACTOR = 4;
/** While the store is busy, even a small read can take half a minute. */
const LONGEST_REST_MS = 10_000;

type ByChannel<Value> = ReadonlyMap<ChannelId, Value>;

export interface ChannelQuery<Value> {
  /** The query's data is a map by channel. Has to stay the same array while its content is the same. */
  readonly queryKey: QueryKey;
  readonly read: (channelIds: readonly ChannelId[]) => Promise<ByChannel<Value>>;
  /** Reuses unchanged parts of the known value, down to single rows, because spam detection only checks new ones. */
  readonly share: (known: Value | undefined, fresh: Value) => Value;
}

/** By query, what has changed while it is being read or pauses. */
const changes = new WeakMap<QueryClient, Map<string, Set<string>>>();

/**
 * Calls `read` with what has changed, and again as long as there are further changes. Several screens show the same
 * list. It is read again once for all of them.
 */
export async function rereadSoon<Id extends string>(
  queryClient: QueryClient,
  queryKey: QueryKey,
  changedIds: readonly Id[],
  read: (ids: readonly Id[]) => Promise<unknown>,
  minRestMs = REREAD_MS,
): Promise<void> {
  const ofClient = changes.get(queryClient) ?? new Map<string, Set<string>>();
  changes.set(queryClient, ofClient);
  const name = queryKey.join('|');
  const known = ofClient.get(name);
  if (known) {
    for (const id of changedIds) known.add(id);
    return;
  }
  const changed = new Set(changedIds);
  ofClient.set(name, changed);
  // Several screens are notified of the same change.
  await sleep(0);
  while (changed.size > 0) {
    const ids = [...changed];
    changed.clear();
    const startMs = steadyMs();
    await read(ids).catch(() => {}); // The next change triggers another read.
    // After a time offline, all channels keep changing, and the page has more to do than to read them.
    await sleep(Math.min(LONGEST_REST_MS, Math.max(minRestMs, REST_FACTOR * (steadyMs() - startMs))));
  }
  ofClient.delete(name);
}

async function readChannels<Value>(
  queryClient: QueryClient,
  query: ChannelQuery<Value>,
  ids: readonly ChannelId[],
): Promise<void> {
  const { queryKey, read, share } = query;
  const fresh = await read(ids);
  // A read of all channels has been running since before the change. Its result will replace this one, so these
  // channels have to be read again.
  if (queryClient.getQueryState(queryKey)?.fetchStatus === 'fetching') rereadChannels(queryClient, query, ids);
  else queryClient.setQueryData<ByChannel<Value>>(queryKey, (known) => known && withFresh(known, fresh, share));
}

export const rereadChannels = <Value>(
  queryClient: QueryClient,
  query: ChannelQuery<Value>,
  ids: readonly ChannelId[],
): void => void rereadSoon(queryClient, query.queryKey, ids, (changed) => readChannels(queryClient, query, changed));

function withFresh<Value>(
  known: ByChannel<Value>,
  fresh: ByChannel<Value>,
  share: ChannelQuery<Value>['share'],
): ByChannel<Value> {
  const shared = Array.from(fresh, ([id, value]) => [id, share(known.get(id), value)] as const);
  const changed = shared.filter(([id, value]) => value !== known.get(id));
  return changed.length > 0 ? new Map([...known, ...changed]) : known;
}
