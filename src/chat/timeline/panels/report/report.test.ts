import { expect, test } from 'vitest';
import { messageReportTarget, reportTagsFor, reportTargetOf } from './report.ts';

const message = { id: 'the message', pubkey: 'its author' };
const ofMessage = [
  ['e', message.id, 'spam'],
  ['p', message.pubkey],
];

test.each([
  ['an encrypted message, reported to its readers', { isPublic: false, isRumor: true }, ofMessage],
  // Nobody could read the message, and its id would reveal who has written to whom.
  [
    'an encrypted message, reported publicly, by its author alone',
    { isPublic: true, isRumor: true },
    [['p', message.pubkey, 'spam']],
  ],
  ['a public message', { isPublic: true, isRumor: false }, ofMessage],
])('reportTagsFor identifies %s', (_, place, expected) => {
  const tags = reportTagsFor(messageReportTarget(message, place), 'spam');
  expect(tags).toEqual(expected);
  expect(reportTargetOf({ tags }).reason).toBe('spam');
});
