// Lists that combine all channels of a community read all of them once. After that, only channels that have changed are
// read again.
import { type QueryClient, type QueryKey, useQueryClient } from '@tanstack/react-query';
import { useEffect } from 'react';
import { sleep, steadyMs } from '#src/core/clock.ts';
import type { ChannelId } from '#src/core/contracts/ids.ts';
import { channelScope } from '#src/core/names/wire-scopes.ts';
import { useWireScopes } from '#src/shell/gestures/use-wire-scopes.ts';

const REREAD_MS = 250;
/** Pauses for this many times the duration of a read, so that a page spends at most a fifth of its time on this. */
const REST_FACTOR = 4;

type ByChannel<Value> = ReadonlyMap<ChannelId, Value>;

interface ChannelQuery<Value> {
  /** The query's data is a map by channel. Has to stay the same array while its content is the same. */
  readonly queryKey: QueryKey;
  readonly read: (channelIds: readonly ChannelId[]) => Promise<ByChannel<Value>>;
  /** Reuses unchanged parts of the known value, down to single rows, because spam detection only checks new ones. */
  readonly share: (known: Value | undefined, fresh: Value) => Value;
}

export function useRereadChannels<Value>(channelIds: readonly ChannelId[], query: ChannelQuery<Value>): void {
  const { queryKey } = query;
  const queryClient = useQueryClient();
  useWireScopes((scopes) => {
    const changed = channelIds.filter((id) => scopes.has(channelScope(id)));
    if (changed.length > 0) rereadOf(queryClient, query).ring(changed);
  });
  // Changes that arrive while this isn't mounted are read at the next visit.
  useEffect(
    () => () => void queryClient.invalidateQueries({ queryKey, exact: true, refetchType: 'none' }),
    [queryClient, queryKey],
  );
}

interface Reread {
  ring(channelIds: readonly ChannelId[]): void;
}

/** Several screens show the same list. It is read again once for all of them. */
const rereads = new WeakMap<QueryClient, Map<string, Reread>>();

function rereadOf<Value>(queryClient: QueryClient, query: ChannelQuery<Value>): Reread {
  const ofClient = rereads.get(queryClient) ?? new Map<string, Reread>();
  rereads.set(queryClient, ofClient);
  const name = query.queryKey.join('|');
  let reread = ofClient.get(name);
  if (!reread) ofClient.set(name, (reread = createReread(queryClient, query)));
  return reread;
}

function createReread<Value>(queryClient: QueryClient, { queryKey, read, share }: ChannelQuery<Value>): Reread {
  const changed = new Set<ChannelId>();
  let isReading = false;
  const readOnce = async (ids: readonly ChannelId[]) => {
    const fresh = await read(ids);
    // A read of all channels has been running since before the change. Its result will replace this one, so these
    // channels have to be read again.
    if (queryClient.isFetching({ queryKey, exact: true }) > 0) for (const id of ids) changed.add(id);
    else queryClient.setQueryData<ByChannel<Value>>(queryKey, (known) => known && withFresh(known, fresh, share));
  };
  const readChanged = async () => {
    isReading = true;
    // Several screens are notified of the same change.
    await sleep(0);
    while (changed.size > 0) {
      const ids = [...changed];
      changed.clear();
      const startMs = steadyMs();
      await readOnce(ids).catch(() => {}); // The next change triggers another read.
      // After a time offline, all channels keep changing, and the page has more to do than to read them.
      await sleep(Math.max(REREAD_MS, REST_FACTOR * (steadyMs() - startMs)));
    }
    isReading = false;
  };
  return {
    ring(channelIds) {
      for (const id of channelIds) changed.add(id);
      if (!isReading) void readChanged();
    },
  };
}

function withFresh<Value>(
  known: ByChannel<Value>,
  fresh: ByChannel<Value>,
  share: ChannelQuery<Value>['share'],
): ByChannel<Value> {
  const shared = Array.from(fresh, ([id, value]) => [id, share(known.get(id), value)] as const);
  const changed = shared.filter(([id, value]) => value !== known.get(id));
  return changed.length > 0 ? new Map([...known, ...changed]) : known;
}
