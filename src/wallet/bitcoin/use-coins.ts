import { useQuery } from '@tanstack/react-query';
import { useContext } from 'react';
import { useEsploraApis } from '#src/accounts/lists/payments/esplora-apis.ts';
import { CurrentUserContext } from '#src/core/publish/current-user-context.ts';
import { usePaymentNotes } from '../payments/use-payment-notes.ts';
import { type Coin, fetchFeeEstimates, fetchUtxos } from './explorer.ts';
import { coinsKey } from './query-keys.ts';
import { spendableCoins } from './spendable-coins.ts';
import { bitcoinAddressForPubkey } from './taproot.ts';

const STALE_MS = 30_000;
const TAKEN_REFETCH_MS = 10_000;

/** The logged-in account's coins that can be spent, and the current network fees; undefined until known. */
export function useCoins() {
  const address = bitcoinAddressForPubkey(useContext(CurrentUserContext).user?.pubkey ?? '');
  const apis = useEsploraApis();
  const { isLoading: areNotesLoading, notes } = usePaymentNotes();
  const areTaken = (all: readonly Coin[] = []) => all.length > 0 && spendableCoins(all, notes).length === 0;
  const found = useQuery({
    queryKey: coinsKey(apis, address),
    queryFn: ({ signal }) => fetchUtxos(address, apis, signal),
    enabled: address !== '',
    // Change can be spent as soon as an explorer lists it.
    refetchInterval: ({ state }) => areTaken(state.data) && TAKEN_REFETCH_MS,
    retry: false,
    staleTime: STALE_MS,
  });
  const fees = useQuery({
    queryKey: ['bitcoin-fee-rates', apis],
    queryFn: ({ signal }) => fetchFeeEstimates(apis, signal),
    retry: false,
    staleTime: STALE_MS,
  });
  return {
    coins: found.data && !areNotesLoading ? spendableCoins(found.data, notes) : undefined,
    /** Whether there are coins, but all of them belong to payments that are under way. */
    areCoinsTaken: areTaken(found.data),
    estimates: fees.data,
    refetch: () => void found.refetch(),
    /** No explorer answered. */
    isFailed: found.isError || fees.isError,
  };
}
