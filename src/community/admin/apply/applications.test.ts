import { expect, test } from 'vitest';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import { applicationRecordId, decisionRecordId } from './apply-records.ts';
import { applicantState, latestApplications, mayApplyAgain } from './applications.ts';

const [me, form, formerForm] = ['1', '2', '3'].map((digit) => digit.repeat(64)) as [Pubkey, Pubkey, Pubkey];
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
/** A decision signed with the form's key from before a ban. */
const earlier = (createdAt: number, content: object) => ({ ...decision(createdAt, content), sender: formerForm });
const withdrawn = application(3, { withdrawn: true });

test.each([
  [
    'an approval despite a later rejection',
    [application(1), decision(5, { verdict: 'reject' }), decision(4, { verdict: 'approve' })],
    { kind: 'approved' },
  ],
  [
    'an approval after a rejection',
    [application(1), decision(4, { verdict: 'reject' }), decision(5, { verdict: 'approve' })],
    { kind: 'approved' },
  ],
  [
    'the date until which a rejected applicant has to wait',
    [withdrawn, decision(2, { verdict: 'reject', retryAfter: 90 })],
    { kind: 'none', blockedUntil: 90 },
  ],
  [
    'a permanent rejection',
    [withdrawn, decision(2, { verdict: 'reject', retryAfter: null })],
    { kind: 'none', blockedUntil: null },
  ],
  [
    'a pending application if the approval is signed with a former key',
    [application(1), earlier(2, { verdict: 'approve' })],
    { kind: 'pending' },
  ],
  [
    'the latest of two approvals, which has newer keys',
    [application(1), decision(2, { verdict: 'approve' }), decision(3, { verdict: 'approve', inviter: 'x' })],
    { kind: 'approved', decision: { content: { verdict: 'approve', inviter: 'x' } } },
  ],
  [
    'the decision of the current staff, not of a former member',
    [application(1), earlier(2, { verdict: 'reject', retryAfter: null }), decision(5, { verdict: 'approve' })],
    { kind: 'approved' },
  ],
  [
    'no rejection for another application id',
    [
      withdrawn,
      decision(2, { verdict: 'reject', retryAfter: 90 }),
      { ...earlier(2, { verdict: 'reject', retryAfter: null }), d: decisionRecordId('b'.repeat(16)) },
    ],
    { kind: 'none', blockedUntil: 90 },
  ],
  [
    'a pending application after an unknown verdict',
    [application(1), decision(2, { verdict: 'spam' })],
    { kind: 'pending' },
  ],
])('applicantState returns %s', (_, records, expected) => {
  expect(applicantState(records, me, form, [formerForm])).toMatchObject(expected);
});

test('a rejection signed with a former key has neither a comment nor a retry date', () => {
  const refusal = earlier(2, { verdict: 'reject', retryAfter: null, comment: 'Join us elsewhere' });
  const state = applicantState([application(1), refusal], me, form, [formerForm]);
  expect(state).toHaveProperty('decision.content', { verdict: 'reject' });
});

test('mayApplyAgain returns true once the retry date has passed', () => {
  expect([undefined, 50, 51, null].map((until) => mayApplyAgain(until, 50))).toEqual([true, true, false, false]);
});

test('latestApplications drops invalid fields and shortens long answers', () => {
  const odd = { answers: { constructor: 5, a: { option: 2 }, b: { option: 'o', text: 'x'.repeat(2_000) } }, lang: 7 };
  const [read] = latestApplications([application(1, odd), { ...application(9), content: '{"answers":[]}' }]);
  expect(read?.content).toEqual({
    answers: { b: { option: 'o', text: 'x'.repeat(1_000) } },
    descriptor: 'f',
    lang: '',
  });
});
