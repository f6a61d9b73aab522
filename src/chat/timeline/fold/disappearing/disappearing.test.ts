import { describe, expect, test } from 'vitest';
import { formatDisappearingDuration, formatTimeLeft } from './duration-texts.ts';
import { disappearTimerOf, expiresAtFor, isExpired } from './expiration.ts';
import { timerNoticeText } from './timer-notices.ts';

const [HOUR, DAY] = [3_600, 86_400];

test.each([
  [0, 'off'],
  [0.5, ''],
  [7 * DAY, '1 week'],
  [14 * DAY, '2 weeks'],
  [28 * DAY, '4 weeks'],
  [30 * DAY, '4 weeks 2 days'],
  [DAY + HOUR + 61, '1 day 1 hour'],
])('formatDisappearingDuration(%d) returns %j', (seconds, text) =>
  expect(formatDisappearingDuration(seconds)).toBe(text),
);

test.each([
  [DAY, '1d'],
  [DAY - 1, '24h'],
  [HOUR + 1, '2h'],
  [61, '2m'],
  [59, '59s'],
  [-5, '0s'],
])('formatTimeLeft with %d seconds left returns %j', (left, text) =>
  expect(formatTimeLeft(1_000 + left, 1_000)).toBe(text),
);

test('timerNoticeText names the user and the duration', () => {
  expect(timerNoticeText(30 * DAY, false, 'Ana')).toBe('Ana set disappearing messages to 4 weeks 2 days.');
  expect(timerNoticeText(0, true, '')).toBe('You turned off disappearing messages.');
});

describe('expiry of messages', () => {
  test.each([
    [9, 60, 61],
    [9, 0, undefined],
    [5, 60, undefined],
    [1740, 60, undefined],
    [9, 1, 31],
  ])('expiresAtFor for kind %d with a lifetime of %d seconds returns %s', (kind, lifetime, expiresAt) =>
    expect(expiresAtFor(kind, 1_999, lifetime)).toBe(expiresAt),
  );

  test.each([
    ['10', true, 30],
    ['45', false, 45],
    ['0', true, 0],
    ['soon', false, undefined],
    ['', false, undefined],
  ])('isExpired and disappearTimerOf read the tag value %j', (value, expired, timer) => {
    expect(isExpired([['expiration', value]], 10)).toBe(expired);
    expect(disappearTimerOf({ tags: [['timer', value]] })).toBe(timer);
  });
});
