import { useState } from 'react';
import { useSetting } from '#src/core/config/use-setting.ts';
import { amountToSats, type Currency } from '../../amounts.ts';
import { useBtcPrice } from '../../btc-price.ts';

/** The amount in a payment form. `first`: its initial value. */
export function useEnteredAmount(first: Readonly<Record<Currency, number>>) {
  const chosen = useSetting('currencyDisplay');
  const { isLoading, price } = useBtcPrice();
  // If no explorer knows the price, users can still pay in sats.
  const currency = price === undefined && !isLoading ? 'sats' : chosen;
  const [entered, setEntered] = useState<{ readonly value: number | string; readonly currency: Currency }>();
  const value = entered?.currency === currency ? entered.value : first[currency];
  return {
    currency,
    price,
    sats: amountToSats(value, currency, price),
    setValue: (next: number | string) => setEntered({ value: next, currency }),
    value,
  };
}
