/*
 * Checks the formatters in English at a fixed moment shortly after midnight, where calendar days
 * and elapsed hours disagree. Each test starts with the same clock and language; the relay offset
 * is reset afterwards because it is shared module state.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { createAppIntl } from '#src/i18n/app-intl.ts';
import { setAppIntl } from '#src/i18n/translate.ts';
import { resetClockOffset, setClockOffset } from './clock.ts';
import {
  formatClockTime,
  formatDateTime,
  formatDuration,
  formatMessageTime,
  formatShortAge,
  toIsoTimestamp,
} from './time-format.ts';
import { formatAgo, formatRelativeAge } from './age-format.ts';

const MINUTE = 60;
const DAY = 86_400;
/**
 * Months count from 0. Local time keeps the results independent of the machine's time zone.
 */
const local = (...parts: [number, number, number, number, number]) => new Date(...parts).getTime() / 1000;
const NOW = local(2026, 2, 1, 0, 30); // half past midnight on the first of March

beforeEach(() => {
  vi.useFakeTimers({ now: NOW * 1000 });
  setAppIntl(createAppIntl('en'));
});
afterEach(() => {
  vi.useRealTimers();
  resetClockOffset();
});

test.each([
  [-1, '0:00'],
  [Number.NaN, '0:00'],
  [Number.POSITIVE_INFINITY, '0:00'],
  [61.9, '1:01'],
  [3599, '59:59'],
  [3661, '1:01:01'],
])('formatDuration(%d) is %s', (seconds, text) => expect(formatDuration(seconds)).toBe(text));

// A month is 30.44 days, so 30 days are still 4 weeks, and 31 days are 1 month. Ages in the future
// count as now.
test.each([
  [-10, 'now', 'just now', 'just now'],
  [59, 'now', 'just now', 'just now'],
  [MINUTE, '1m', '1m ago', '1 minute ago'],
  [2 * 60 * MINUTE, '2h', '2h ago', '2 hours ago'],
  [7 * DAY, '1w', '1w ago', '7 days ago'],
  [30 * DAY, '4w', '4w ago', '30 days ago'],
  [31 * DAY, '1mo', '1mo ago', '1 month ago'],
  [400 * DAY, '1y', '1y ago', '13 months ago'],
])('an age of %d s is formatted as %s, %s and %s', (age, short, ago, words) => {
  const seconds = NOW - age;
  expect([formatShortAge(seconds), formatAgo(seconds), formatRelativeAge(seconds)]).toEqual([short, ago, words]);
});

test('ages are measured by the relay clock', () => {
  // The relay is 5 minutes behind the device, so 6 minutes become 1.
  setClockOffset(-5 * MINUTE * 1000);
  expect(formatShortAge(NOW - 6 * MINUTE)).toBe('1m');
});

test('formatMessageTime shows the time for today, marks yesterday, and else shows the date', () => {
  // Yesterday is just 31 minutes ago: the calendar day decides, not 24 hours.
  const [today, yesterday, older] = [NOW - MINUTE, local(2026, 1, 28, 23, 59), local(2026, 1, 27, 23, 59)];
  expect(formatMessageTime(today)).toBe(formatClockTime(today));
  expect(formatMessageTime(yesterday)).toBe(`Yesterday at ${formatClockTime(yesterday)}`);
  expect(formatMessageTime(older)).toBe(formatDateTime(older));
  expect(formatMessageTime(Number.NaN)).toBe('');
  // 1e15 seconds exceed the range of `Date`.
  expect([toIsoTimestamp(0), toIsoTimestamp(1e15)]).toEqual(['1970-01-01T00:00:00.000Z', undefined]);
});

test('dates and times follow a change of language', () => {
  expect(formatDateTime(NOW)).toContain('Mar');
  // The formatters already used for English must be replaced.
  setAppIntl(createAppIntl('de', {}));
  expect(formatDateTime(NOW)).toMatch(/01\.03\.2026/);
  expect(formatClockTime(NOW)).toBe('0:30');
});
