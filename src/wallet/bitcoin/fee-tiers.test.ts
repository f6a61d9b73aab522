import { expect, test } from 'vitest';
import { satsOf } from '../amounts.ts';
import { chooseFeeTier, distinctFeeTiers } from './fee-tiers.ts';

const ESTIMATES = { fastestFee: 20, halfHourFee: 10, hourFee: 5, economyFee: 2 };
const COINS = [{ txid: 'ab'.repeat(32), vout: 0, value: satsOf(10_000_000) }];

test.each([
  [500, 'economy'],
  [1_000, 'economy'],
  [2_000, 'hour'],
  [100_000, 'fastest'],
])('chooseFeeTier for %i sats returns the fastest tier with a reasonable fee', (sats, tier) => {
  expect(chooseFeeTier(ESTIMATES, COINS, satsOf(sats))).toBe(tier);
});

test('distinctFeeTiers omits a tier with the same fee as another', () => {
  expect(distinctFeeTiers({ ...ESTIMATES, halfHourFee: 20 })).toEqual(['fastest', 'hour', 'economy']);
});
