import { useQuery } from '@tanstack/react-query';
import { useEffect } from 'react';
import { NO_RETRY_QUERY_OPTIONS } from '#src/core/query-options.ts';

/** Queries the computer's microphones, speakers or cameras, and repeats the query when a device is added or removed. */
export function useDeviceQuery<Answer>(name: string, ask: () => Promise<Answer>) {
  const { data, refetch } = useQuery({
    queryKey: ['media-devices', name],
    queryFn: ask,
    staleTime: 0, // Changes are only detected while the hook is mounted, so cached results are always stale.
    ...NO_RETRY_QUERY_OPTIONS,
  });
  useEffect(() => {
    // Undefined on pages without HTTPS.
    const devices = navigator.mediaDevices as MediaDevices | undefined;
    const askAgain = () => void refetch();
    devices?.addEventListener('devicechange', askAgain);
    return () => devices?.removeEventListener('devicechange', askAgain);
  }, [refetch]);
  return { data, refetch };
}
