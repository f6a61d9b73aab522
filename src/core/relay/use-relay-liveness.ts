import { useQuery } from '@tanstack/react-query';
import { relayLatencyMs } from './relay-info.ts';
import { relayInfoQuery } from './use-relay-info.ts';

const LIVE_MS = 60_000;

export interface Liveness {
  /** Not known while the answer is awaited. */
  readonly alive?: boolean;
  /** How long the answer took. */
  readonly ms?: number | undefined;
}

/** Whether a relay has answered within the last minute; all who ask share one request. */
export function useRelayLiveness(relay: string): Liveness {
  const { dataUpdatedAt, isError } = useQuery({ ...relayInfoQuery(relay), staleTime: LIVE_MS });
  if (isError) return { alive: false };
  // What the device has kept says nothing about now.
  return dataUpdatedAt > 0 ? { alive: true, ms: relayLatencyMs(relay) } : {};
}
