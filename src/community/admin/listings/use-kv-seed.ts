import { useQueryClient } from '@tanstack/react-query';
import { useEffect, useEffectEvent } from 'react';
import { getLocalDb } from '#src/core/store/local-db.ts';

export interface KvSeed<Data> {
  readonly data: Data;
  /** If omitted, the data counts as stale. */
  readonly updatedAtMs?: number;
}

/** Fills an empty query with data stored on the device. `parse` returns `undefined` for unusable data. */
export function useKvSeed<Data>(
  kvKey: string | undefined,
  queryKey: readonly unknown[],
  parse: (stored: unknown) => KvSeed<Data> | undefined,
): void {
  const queryClient = useQueryClient();
  const keyText = JSON.stringify(queryKey);
  const seed = useEffectEvent(async (key: string, isWanted: () => boolean) => {
    const found = parse(await getLocalDb().kv.get(key));
    if (!found || !isWanted() || queryClient.getQueryData(queryKey) !== undefined) return;
    queryClient.setQueryData(queryKey, found.data, { updatedAt: found.updatedAtMs ?? 0 });
  });
  useEffect(() => {
    if (kvKey === undefined) return undefined;
    let isWanted = true;
    seed(kvKey, () => isWanted).catch(() => {}); // The query loads its data from relays anyway.
    return () => void (isWanted = false);
  }, [kvKey, keyText]);
}
