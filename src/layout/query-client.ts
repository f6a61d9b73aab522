import { QueryClient } from '@tanstack/react-query';

/** The app's only query cache. Queries also run offline, because most of them read from the device. */
export const QUERY_CLIENT = new QueryClient({
  defaultOptions: {
    queries: { refetchOnWindowFocus: false, staleTime: 60_000, gcTime: 300_000, networkMode: 'always' },
    mutations: { networkMode: 'always' },
  },
});
