import type { PaymentNote } from '../payments/payment-notes.ts';
import type { Coin } from './explorer.ts';

export const coinName = ({ txid, vout }: Pick<Coin, 'txid' | 'vout'>): string => `${txid}:${vout}`;

/** Explorers can be late: a payment that has left keeps its coins, whether they have heard of it or not. */
export function spendableCoins(coins: readonly Coin[], notes: readonly PaymentNote[]): readonly Coin[] {
  const spent = new Set(notes.flatMap(({ coins: taken = [], state }) => (state === 'not-paid' ? [] : taken)));
  return coins.filter((coin) => !spent.has(coinName(coin)));
}
