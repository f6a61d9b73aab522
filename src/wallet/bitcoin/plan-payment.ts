import { type Sats, satsOf } from '../amounts.ts';

/** Nodes don't relay smaller outputs. */
export const DUST_SATS = satsOf(546);

/** In virtual bytes: an input that spends a Taproot output, a Taproot output, and the rest of a transaction. */
const INPUT_SIZE = 57.5;
const OUTPUT_SIZE = 43;
const FIXED_SIZE = 10.5;

/** In sats. `rate` is per virtual byte. */
function estimateFee(inputs: number, outputs: number, rate: number): Sats {
  if (!(rate >= 1 && Number.isFinite(rate))) throw new Error(`Invalid fee rate: ${rate} sat/vB.`);
  return satsOf(Math.ceil((INPUT_SIZE * inputs + OUTPUT_SIZE * outputs + FIXED_SIZE) * rate));
}

export interface PaymentPlan {
  readonly status: 'ready' | 'dust' | 'short';
  readonly fee: Sats;
  /** Returned to the payer. 0 if it would be dust, which goes to the miners. */
  readonly change: Sats;
  readonly balance: Sats;
}

interface PlannedPayment {
  readonly coins: readonly { readonly value: Sats }[];
  readonly sats: Sats;
  readonly rate: number;
}

/** The payment spends all coins. The form and the payment both use this function, so they always agree. */
export function planPayment({ coins, rate, sats }: PlannedPayment): PaymentPlan {
  const balance = satsOf(coins.reduce((sum, { value }) => sum + value, 0));
  const feeWithChange = estimateFee(coins.length, 2, rate);
  const rest = balance - sats - feeWithChange;
  const hasChange = rest >= DUST_SATS;
  const isShort = rest < 0;
  return {
    status: sats < DUST_SATS ? 'dust' : isShort ? 'short' : 'ready',
    fee: hasChange || isShort ? feeWithChange : estimateFee(coins.length, 1, rate),
    change: satsOf(hasChange ? rest : 0),
    balance,
  };
}
