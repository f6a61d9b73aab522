import { useQuery } from '@tanstack/react-query';
import { steadyMs } from '#src/core/clock.ts';
import type { Liveness } from '#src/core/relay/use-relay-liveness.ts';

/** Whether a media server answers. */
const mediaServerReachableKey = (server: string) => ['blossom-reachable', server] as const;

const TIMEOUT_MS = 8_000;
const LIVE_MS = 60_000;
/** No server has this file, and each one answers accordingly. */
const NO_FILE = '0'.repeat(64);

/** Whether a media server has answered within the last minute. */
export function useMediaServerReachability(server: string): Liveness {
  const { data, isError } = useQuery({
    queryKey: mediaServerReachableKey(server),
    queryFn: ({ signal }) => askMediaServer(server, signal),
    staleTime: LIVE_MS,
    retry: false,
  });
  return isError ? { alive: false } : (data ?? {});
}

async function askMediaServer(server: string, signal: AbortSignal): Promise<Liveness> {
  const startedMs = steadyMs();
  const { status } = await fetch(server + NO_FILE, {
    method: 'HEAD',
    signal: AbortSignal.any([signal, AbortSignal.timeout(TIMEOUT_MS)]),
  });
  return status < 500 ? { alive: true, ms: steadyMs() - startedMs } : { alive: false };
}
