import { expect, test } from 'vitest';
import { formatCalendarTime } from './format-calendar-time.ts';

test.each([
  ['an event of one day', '2026-05-01', undefined, /^Fri, May 1 · All day$/],
  ['an event of one day that ends on the next date', '2026-05-01', '2026-05-02', /^Fri, May 1 · All day$/],
  ['an event of several days, without its exclusive end date', '2026-05-01', '2026-05-04', /^Fri, May 1 – Sun, May 3$/],
  ['an event with an invalid date', '2026-13-45', undefined, /All day$/],
])('formatCalendarTime formats %s', (_, start, end, text) =>
  expect(formatCalendarTime({ kind: 31_922, start, ...(end && { end }) })).toMatch(text),
);

test('formatCalendarTime shows the date once for an event of a few hours', () => {
  const start = new Date(2026, 4, 1, 18, 0).getTime() / 1000;
  const times = { kind: 31_923, start: String(start), end: String(start + 5_400) } as const;
  expect(formatCalendarTime(times)).toMatch(/^Fri, May 1, 6:00\sPM – 7:30\sPM$/);
});
