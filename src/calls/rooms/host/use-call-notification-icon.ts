import { useQuery } from '@tanstack/react-query';
import { isNativeCallAvailable } from '#src/core/native/ongoing-call.ts';

/** The image for the phone's notification of a call, as a data URL. */
export function useCallNotificationIcon(
  key: string | undefined,
  load: () => Promise<string | undefined>,
): string | undefined {
  const { data } = useQuery({
    queryKey: ['call-notification-icon', key],
    queryFn: async () => (await load()) ?? null,
    enabled: key !== undefined && isNativeCallAvailable(),
    staleTime: Infinity,
    retry: false,
  });
  return data ?? undefined;
}
