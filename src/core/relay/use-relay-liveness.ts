import { useQuery } from '@tanstack/react-query';
import { useSyncExternalStore } from 'react';
import { normalizeRelayUrl } from '../config/relay-url.ts';
import { onRelayCooldownChange } from './relay-cooldown.ts';
import { floodPauseLeftMs } from './relay-floods.ts';
import { relayLatencyMs } from './relay-info.ts';
import { relayInfoQuery } from './use-relay-info.ts';

const LIVE_MS = 60_000;

export interface Liveness {
  /** Unknown until the relay has answered. */
  readonly alive?: boolean;
  /** How long the answer took. */
  readonly ms?: number | undefined;
}

/** Whether a relay has answered within the last minute. All callers share one request. */
export function useRelayLiveness(relay: string): Liveness {
  const { dataUpdatedAt, isError } = useQuery({ ...relayInfoQuery(relay), staleTime: LIVE_MS });
  if (isError) return { alive: false };
  // Stored data doesn't show whether the relay answers now.
  return dataUpdatedAt > 0 ? { alive: true, ms: relayLatencyMs(relay) } : {};
}

/** Whether the relay is left alone for now because it has sent too much. */
export function useIsFlooding(relay: string): boolean {
  const url = normalizeRelayUrl(relay) ?? relay;
  return useSyncExternalStore(onRelayCooldownChange, () => floodPauseLeftMs(url) > 0);
}
