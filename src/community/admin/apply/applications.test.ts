import { expect, test } from 'vitest';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import { applicationRecordId, decisionRecordId } from './apply-records.ts';
import { applicantState, latestApplications, mayApplyAgain } from './applications.ts';

const [me, form] = ['1'.repeat(64), '2'.repeat(64)] as [Pubkey, Pubkey];
const id = 'a'.repeat(16);
const application = (createdAt: number, more: object = {}) => ({
  sender: me,
  d: applicationRecordId(id),
  createdAt,
  content: JSON.stringify({ answers: { q: 'x' }, descriptor: 'f', ...more }),
});
const decision = (createdAt: number, content: object) => ({
  sender: form,
  d: decisionRecordId(id),
  createdAt,
  content: JSON.stringify(content),
});
const withdrawn = application(3, { withdrawn: true });

test.each([
  [
    'the first of two decisions',
    [application(1), decision(5, { verdict: 'reject' }), decision(4, { verdict: 'approve' })],
    { kind: 'approved' },
  ],
  [
    'an approval after a refusal',
    [application(1), decision(4, { verdict: 'reject' }), decision(5, { verdict: 'approve' })],
    { kind: 'approved' },
  ],
  [
    'a date to wait for',
    [withdrawn, decision(2, { verdict: 'reject', retryAfter: 90 })],
    { kind: 'none', blockedUntil: 90 },
  ],
  [
    'a refusal for good',
    [withdrawn, decision(2, { verdict: 'reject', retryAfter: null })],
    { kind: 'none', blockedUntil: null },
  ],
  ['nothing decided', [application(1), decision(2, { verdict: 'spam' })], { kind: 'pending' }],
])('an applicant sees %s', (_, records, expected) => {
  expect(applicantState(records, me, form)).toMatchObject(expected);
});

test('when somebody may try again', () => {
  expect([undefined, 50, 51, null].map((until) => mayApplyAgain(until, 50))).toEqual([true, true, false, false]);
});

test('an application can hold anything', () => {
  const odd = { answers: { constructor: 5, a: { option: 2 }, b: { option: 'o', text: 'x'.repeat(2_000) } }, lang: 7 };
  const [read] = latestApplications([application(1, odd), { ...application(9), content: '{"answers":[]}' }]);
  expect(read?.content).toEqual({
    answers: { b: { option: 'o', text: 'x'.repeat(1_000) } },
    descriptor: 'f',
    lang: '',
  });
});
