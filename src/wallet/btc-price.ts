import { useQuery } from '@tanstack/react-query';
import { useEsploraApis } from '#src/accounts/lists/payments/esplora-apis.ts';
import type { BtcPrice } from './amounts.ts';
import { fetchBtcPrice } from './bitcoin/explorer.ts';

const STALE_MS = 30_000;

/** In dollars. `isLoading`: whether it may still arrive. */
export function useBtcPrice(refetchInterval: number | false = false): {
  readonly price: BtcPrice;
  readonly isLoading: boolean;
} {
  const apis = useEsploraApis();
  const { data, isLoading } = useQuery({
    queryKey: ['btc-price', apis],
    queryFn: ({ signal }) => fetchBtcPrice(apis, signal),
    refetchInterval,
    retry: false,
    staleTime: STALE_MS,
  });
  return { price: data, isLoading };
}
