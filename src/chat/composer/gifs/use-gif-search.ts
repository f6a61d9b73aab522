import { useQuery } from '@tanstack/react-query';
import { useState } from 'react';
import type { Gif } from '#src/personal/gifs/gif.ts';
import { useDebouncedValue } from '../complete/use-debounced-value.ts';
import { GIFVERSE } from './gifverse.ts';
import { isKlipyConfigured, KLIPY } from './klipy.ts';

/** The results of a GIF service; without a query its trending GIFs. */
const gifsKey = (service: string, query: string) =>
  query ? ([service, 'search', query] as const) : ([service, 'trending'] as const);

const TRENDING_FRESH_MS = 300_000;
const SEARCH_FRESH_MS = 120_000;
const NONE: readonly Gif[] = [];

/** Returns trending GIFs, or search results once the user has stopped typing. */
export function useGifSearch() {
  const [typed, setTyped] = useState('');
  const settled = useDebouncedValue(typed.trim());
  const query = typed ? settled : '';
  const service = isKlipyConfigured() ? KLIPY : GIFVERSE;
  const { data, isError, isLoading } = useQuery({
    queryKey: gifsKey(service.id, query),
    queryFn: ({ signal }) => service.find(query, signal),
    staleTime: query ? SEARCH_FRESH_MS : TRENDING_FRESH_MS,
  });
  return {
    typed,
    setTyped,
    results: data ?? NONE,
    isLoading,
    isError,
    isSearching: query !== '',
    serviceName: service.name,
  };
}
