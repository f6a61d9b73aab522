import { expect, test } from 'vitest';
import { amountToSats, formatAmount, formatBtc, formatEnteredAmount, isLargeUsdAmount, parseMsats } from './amounts.ts';

test.each([
  [0, '0'],
  [100_000_000, '1'],
  [1_000_000_000, '10'],
  [150_000, '0.0015'],
  [123_456_789, '1.23456789'],
])('formatBtc formats %d sats as %s', (sats, text) => expect(formatBtc(sats)).toBe(text));

test.each([
  ['0.5', 'usd', 50_000, 1_000],
  ['0.5', 'usd', undefined, 0],
  ['0.5', 'usd', 0, 0],
  ['2100.6', 'sats', undefined, 2_101],
  ['-1', 'sats', undefined, 0],
  ['', 'sats', undefined, 0],
  [Infinity, 'sats', undefined, 0],
] as const)('amountToSats for %s %s at a price of %s returns %d', (typed, currency, price, sats) => {
  expect(amountToSats(typed, currency, price)).toBe(sats);
});

test('formatAmount and formatEnteredAmount use the chosen currency', () => {
  expect([
    formatAmount(2_000, 'usd', 50_000),
    formatAmount(2_000, 'usd', undefined),
    formatAmount(1, 'sats', 9),
  ]).toEqual(['$1.00', '2,000 sats', '1 sat']);
  expect(['0.5', 5, '12.50', 0].map((typed) => formatEnteredAmount(typed, 'usd'))).toEqual([
    '$0.50',
    '$5',
    '$12.5',
    '',
  ]);
});

test('isLargeUsdAmount is true from 100 dollars, and always false without a price', () => {
  expect([200_000, 199_999].map((sats) => isLargeUsdAmount(sats, 50_000))).toEqual([true, false]);
  expect(isLargeUsdAmount(1e9, undefined)).toBe(false);
});

test.each([1.5, -1, Number.NaN, 2 ** 53, '21'])('parseMsats returns undefined for %s', (value) =>
  expect(parseMsats(value)).toBeUndefined(),
);
