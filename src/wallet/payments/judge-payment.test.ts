import { expect, test } from 'vitest';
import { judgePayment } from './judge-payment.ts';
import type { Finding } from './types.ts';

const PROVEN = { says: 'proven', preimage: 'a' } as const;
const PAID = { says: 'paid' } as const;
const UNDER_WAY = { says: 'under way' } as const;
const REFUSED = { says: 'refused', reason: 'no' } as const;
const IMPOSSIBLE = { says: 'impossible', reason: 'spent' } as const;
const NO_TRACE = { says: 'no trace' } as const;
const NOTHING = { says: 'nothing' } as const;

test.each<[string, readonly Finding[], string, string]>([
  ['a refusal', [REFUSED], 'not-paid', 'unknown'],
  ['a refusal without a record', [REFUSED, NO_TRACE], 'not-paid', 'unknown'],
  ['a refusal of a payment under way', [REFUSED, UNDER_WAY], 'unknown', 'unknown'],
  ['a refusal with a record of the payment', [REFUSED, PAID], 'unknown', 'paid'],
  ['a refusal with a proof of payment', [REFUSED, PROVEN], 'paid', 'paid'],
  ['coins that are already spent in a block', [IMPOSSIBLE, NOTHING], 'not-paid', 'not-paid'],
  ['no record', [NO_TRACE], 'unknown', 'unknown'],
  ['silence', [NOTHING], 'unknown', 'unknown'],
  ['silence and no record', [NOTHING, NO_TRACE], 'unknown', 'unknown'],
  ['a record of the payment', [PAID, NO_TRACE], 'paid', 'paid'],
  ['a record of the payment with an attempt under way', [PAID, UNDER_WAY], 'unknown', 'unknown'],
])('judgePayment for %s returns %3$s, or %4$s if it was sent twice', (_, findings, once, twice) => {
  expect([judgePayment(findings).status, judgePayment(findings, true).status]).toEqual([once, twice]);
});

test.each<[readonly Finding[], boolean | undefined]>([
  [[NO_TRACE], false],
  [[NO_TRACE, NOTHING], undefined],
  [[NO_TRACE, UNDER_WAY], true],
])('judgePayment returns isTraced for the findings %j: %s', (findings, isTraced) => {
  expect(judgePayment(findings)).toEqual({ status: 'unknown', isTraced });
});
