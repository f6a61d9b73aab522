import type { Sats } from '../amounts.ts';
import type { Coin, FeeEstimates } from './explorer.ts';
import { planPayment } from './plan-payment.ts';

/** How fast a payment should be. Fastest first. */
export type FeeTier = 'fastest' | 'halfHour' | 'hour' | 'economy';

const FEE_TIERS: readonly FeeTier[] = ['fastest', 'halfHour', 'hour', 'economy'];
const FIRST_TIER: FeeTier = 'halfHour';
/** Largest share of the amount that the preselected fee may have. */
const MAX_FEE_SHARE = 0.4;

export const feeRate = (tier: FeeTier, estimates: FeeEstimates): number => estimates[`${tier}Fee`];

/** Leaves out tiers that cost as much as a faster one. */
export function distinctFeeTiers(estimates: FeeEstimates | undefined): readonly FeeTier[] {
  if (!estimates) return FEE_TIERS;
  const rates = FEE_TIERS.map((tier) => feeRate(tier, estimates));
  return FEE_TIERS.filter((_, at) => rates.indexOf(rates[at]!) === at);
}

/** The preselected tier: the fastest one whose fee is small compared to the amount. */
export function chooseFeeTier(
  estimates: FeeEstimates | undefined,
  coins: readonly Coin[] | undefined,
  sats: Sats,
): FeeTier {
  if (!estimates || !coins || sats === 0) return FIRST_TIER;
  const tiers = distinctFeeTiers(estimates);
  const feeOf = (tier: FeeTier) => planPayment({ coins, sats, rate: feeRate(tier, estimates) }).fee;
  return tiers.find((tier) => feeOf(tier) <= sats * MAX_FEE_SHARE) ?? tiers.at(-1)!;
}
