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
  ['a refusal by a wallet that has no record of it', [REFUSED, NO_TRACE], 'not-paid', 'unknown'],
  ['a refusal while it is still being tried', [REFUSED, UNDER_WAY], 'unknown', 'unknown'],
  ['a refusal, and a record that it was paid', [REFUSED, PAID], 'unknown', 'paid'],
  ['a refusal, and the proof', [REFUSED, PROVEN], 'paid', 'paid'],
  ['coins that a block has spent elsewhere', [IMPOSSIBLE, NOTHING], 'not-paid', 'not-paid'],
  ['no record', [NO_TRACE], 'unknown', 'unknown'],
  ['silence', [NOTHING], 'unknown', 'unknown'],
  ['silence, and no record', [NOTHING, NO_TRACE], 'unknown', 'unknown'],
  ["the wallet's word", [PAID, NO_TRACE], 'paid', 'paid'],
  ["the wallet's word while it is still trying", [PAID, UNDER_WAY], 'unknown', 'unknown'],
])('%s means %3$s, and %4$s when it was sent twice', (_, findings, once, twice) => {
  expect([judgePayment(findings).status, judgePayment(findings, true).status]).toEqual([once, twice]);
});

test.each<[readonly Finding[], boolean | undefined]>([
  [[NO_TRACE], false],
  [[NO_TRACE, NOTHING], undefined],
  [[NO_TRACE, UNDER_WAY], true],
])('of those who say %j somebody can tell: %s', (findings, isTraced) => {
  expect(judgePayment(findings)).toEqual({ status: 'unknown', isTraced });
});
