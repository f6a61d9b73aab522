import { areCoinsFree, type PaymentNote } from '../payments/payment-notes.ts';
import type { Coin } from './explorer.ts';

export const coinName = ({ txid, vout }: Pick<Coin, 'txid' | 'vout'>): string => `${txid}:${vout}`;

/** Explorers can be late: a payment that has left keeps its coins until they have not had it for long. */
export function spendableCoins(coins: readonly Coin[], notes: readonly PaymentNote[]): readonly Coin[] {
  const spending = notes.filter((note) => note.state !== 'not-paid' && !areCoinsFree(note));
  const spent = new Set(spending.flatMap(({ coins: taken = [] }) => taken));
  return coins.filter((coin) => !spent.has(coinName(coin)));
}
