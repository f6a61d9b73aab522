import { useQuery } from '@tanstack/react-query';
import { useEsploraApis } from '#src/accounts/lists/payments/esplora-apis.ts';
import { isRecord } from '#src/core/shapes.ts';
import { withoutTrailing } from '#src/core/without-trailing.ts';
import type { BtcPrice } from './amounts.ts';

const TIMEOUT_MS = 15_000;
const STALE_MS = 30_000;

/** In dollars. `isLoading`: it may still come. */
export function useBtcPrice(): { readonly price: BtcPrice; readonly isLoading: boolean } {
  const apis = useEsploraApis();
  const { data, isLoading } = useQuery({
    queryKey: ['btc-price', apis],
    queryFn: ({ signal }) => fetchPrice(apis, signal),
    staleTime: STALE_MS,
    retry: false,
  });
  return { price: data, isLoading };
}

/** Not every explorer knows it, so they are asked in their order. */
async function fetchPrice(apis: readonly string[], signal: AbortSignal): Promise<number> {
  for (const api of apis) {
    const timeout = AbortSignal.any([signal, AbortSignal.timeout(TIMEOUT_MS)]);
    const options = { referrerPolicy: 'no-referrer', signal: timeout } as const;
    const prices: unknown = await fetch(`${withoutTrailing(api, '/')}/v1/prices`, options)
      .then((response) => (response.ok ? response.json() : undefined))
      .catch(() => undefined);
    signal.throwIfAborted();
    if (isRecord(prices) && typeof prices.USD === 'number' && prices.USD > 0) return prices.USD;
  }
  throw new Error('No explorer knows the price of bitcoin.');
}
