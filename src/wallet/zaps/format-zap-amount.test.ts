import { expect, test } from 'vitest';
import { formatZapAmount } from './format-zap-amount.ts';

test.each([
  [999, '999'],
  [2_149, '2.1k'],
  [50_000, '50k'],
  [1_250_000, '1.3m'],
])('formatZapAmount formats %d sats as %s', (sats, shown) => expect(formatZapAmount(sats)).toBe(shown));
