import { expect, test } from 'vitest';
import { communityDurationLabel, communityTimerNoticeText } from './lifetime-texts.ts';

const DAY = 86_400;

test.each([
  [0, 'off'],
  [7 * DAY, '1 week'],
  [14 * DAY, '2 weeks'],
  [30 * DAY, '30 days'],
])('communityDurationLabel shows %d seconds as %j', (seconds, text) =>
  expect(communityDurationLabel(seconds)).toBe(text),
);

test('communityTimerNoticeText names the member and the duration', () => {
  expect(communityTimerNoticeText(30 * DAY, true, '')).toBe('You set disappearing messages to 30 days.');
  expect(communityTimerNoticeText(0, false, 'Ana')).toBe('Ana turned off disappearing messages.');
});
