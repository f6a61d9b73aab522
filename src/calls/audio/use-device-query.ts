import { useQuery } from '@tanstack/react-query';
import { useEffect } from 'react';
import { NO_RETRY_QUERY_OPTIONS } from '#src/core/query-options.ts';

/** What the browser says of the machine's microphones, speakers and cameras, asked again when one comes or goes. */
export function useDeviceQuery<Answer>(name: string, ask: () => Promise<Answer>) {
  const { data, refetch } = useQuery({
    queryKey: ['media-devices', name],
    queryFn: ask,
    staleTime: 0, // What is plugged in while nobody looks is not heard of.
    ...NO_RETRY_QUERY_OPTIONS,
  });
  useEffect(() => {
    // Pages without a certificate have none of this.
    const devices = navigator.mediaDevices as MediaDevices | undefined;
    const askAgain = () => void refetch();
    devices?.addEventListener('devicechange', askAgain);
    return () => devices?.removeEventListener('devicechange', askAgain);
  }, [refetch]);
  return { data, refetch };
}
