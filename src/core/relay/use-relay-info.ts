/*
 * Loads relay descriptions through one shared query configuration, used by the hook and by callers
 * that wait only briefly. Stored descriptions fill the query cache first with an update time of 0,
 * so they count as stale and a fetch can replace them.
 */
import { type QueryClient, queryOptions, useQuery, useQueryClient } from '@tanstack/react-query';
import { useEffect } from 'react';
import { sleep } from '../clock.ts';
import { fetchRelayInfo, parseRelayInfo, type RelayInfo, relayInfoHttpUrl, relayInfos } from './relay-info.ts';

const relayInfoKey = (relayUrl: string) => ['relay-info', relayUrl] as const;

const HOUR_MS = 3_600_000;
const FRESH_MS = 12 * HOUR_MS;
const KEPT_MS = 24 * HOUR_MS;
/**
 * After this time the caller gets undefined, but the request isn't cancelled by that and can still
 * fill the cache.
 */
const SOON_MS = 2_000;

const storedInfo = (relayUrl: string) => {
  const stored = relayInfos.get(relayUrl);
  return stored && parseRelayInfo(stored);
};

export const relayInfoQuery = (relayUrl = '') =>
  queryOptions({
    queryKey: relayInfoKey(relayUrl),
    queryFn: ({ signal }) => fetchRelayInfo(relayUrl, signal),
    enabled: relayInfoHttpUrl(relayUrl) !== undefined,
    initialData: () => storedInfo(relayUrl),
    initialDataUpdatedAt: 0, // stored data is shown, but always fetched again
    staleTime: FRESH_MS,
    gcTime: KEPT_MS,
    retry: 1,
  });

/** For callers that can do without it, since relays also work without their description. */
export const relayInfoSoon = (client: QueryClient, relayUrl: string): Promise<RelayInfo | undefined> =>
  Promise.race([
    client.ensureQueryData(relayInfoQuery(relayUrl)).catch(() => undefined),
    sleep(SOON_MS).then(() => undefined),
  ]);

export function useRelayInfo(relayUrl: string | undefined) {
  const client = useQueryClient();
  const query = relayInfoQuery(relayUrl);
  // The store may become ready after the first render, when `initialData` found nothing. Data that
  // is in the cache by then is kept, since a fetch may have finished first.
  useEffect(() => {
    if (!relayUrl) return;
    void relayInfos.ready().then(() => {
      const info = storedInfo(relayUrl);
      const key = relayInfoKey(relayUrl);
      if (info && client.getQueryData(key) === undefined) client.setQueryData(key, info, { updatedAt: 0 });
    });
  }, [client, relayUrl]);
  return useQuery(query);
}
