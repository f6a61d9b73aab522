import { areCoinsFree, type PaymentNote } from '../payments/payment-notes.ts';
import type { Coin } from './explorer.ts';

export const coinName = ({ txid, vout }: Pick<Coin, 'txid' | 'vout'>): string => `${txid}:${vout}`;

/**
 * Leaves out the coins of sent payments, which explorers may still list. They become available again if no explorer has
 * known the payment for long.
 */
export function spendableCoins(coins: readonly Coin[], notes: readonly PaymentNote[]): readonly Coin[] {
  const spending = notes.filter((note) => note.state !== 'not-paid' && !areCoinsFree(note));
  const spent = new Set(spending.flatMap(({ coins: taken = [] }) => taken));
  return coins.filter((coin) => !spent.has(coinName(coin)));
}
