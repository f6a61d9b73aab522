import { QueryClient } from '@tanstack/react-query';

/** The program's one query cache. Its queries run offline too: most of them read the device. */
export const QUERY_CLIENT = new QueryClient({
  defaultOptions: {
    queries: { refetchOnWindowFocus: false, staleTime: 60_000, gcTime: 300_000, networkMode: 'always' },
    mutations: { networkMode: 'always' },
  },
});
