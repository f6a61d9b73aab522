import { useQuery } from '@tanstack/react-query';
import { useContext } from 'react';
import { useEsploraApis } from '#src/accounts/lists/payments/esplora-apis.ts';
import { CurrentUserContext } from '#src/core/publish/current-user-context.ts';
import { useBtcPrice } from '../btc-price.ts';
import { fetchBitcoinBalance, fetchBitcoinTransactions } from './explorer.ts';
import { balanceKey, transactionsKey } from './query-keys.ts';
import { bitcoinAddressForPubkey } from './taproot.ts';

const REFETCH_MS = 30_000;
const PRICE_REFETCH_MS = 60_000;

/** The bitcoin wallet of the logged-in account. Updated while a component uses it. */
export function useBitcoinWallet() {
  const address = bitcoinAddressForPubkey(useContext(CurrentUserContext).user?.pubkey ?? '');
  const apis = useEsploraApis();
  const { price } = useBtcPrice(PRICE_REFETCH_MS);
  const options = { enabled: address !== '', refetchInterval: REFETCH_MS, retry: false };
  const balance = useQuery({
    ...options,
    queryKey: balanceKey(apis, address),
    queryFn: ({ signal }) => fetchBitcoinBalance(address, apis, signal),
  });
  const transactions = useQuery({
    ...options,
    queryKey: transactionsKey(apis, address),
    queryFn: ({ signal }) => fetchBitcoinTransactions(address, apis, signal),
  });
  return { address, balance, price, transactions: transactions.data ?? [] };
}
