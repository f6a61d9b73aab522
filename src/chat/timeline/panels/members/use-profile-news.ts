import { useQueryClient } from '@tanstack/react-query';
import { useEffect, useState } from 'react';
import { authorQueryKey } from '#src/core/names/query-keys.ts';

const [AUTHORS] = authorQueryKey('');
/** Profiles come by the hundred. */
const TOGETHER_MS = 250;

/** Another number whenever names may have changed. */
export function useProfileNews(): number {
  const queryClient = useQueryClient();
  const [news, setNews] = useState(0);
  useEffect(() => {
    let timer: ReturnType<typeof setTimeout> | undefined;
    const unsubscribe = queryClient.getQueryCache().subscribe(({ query, type }) => {
      if (type !== 'updated' || query.queryKey[0] !== AUTHORS || timer) return;
      timer = setTimeout(() => {
        timer = undefined;
        setNews((count) => count + 1);
      }, TOGETHER_MS);
    });
    return () => {
      unsubscribe();
      clearTimeout(timer);
    };
  }, [queryClient]);
  return news;
}
