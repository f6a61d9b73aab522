import { expect, test } from 'vitest';
import { formatCalendarTime } from './format-calendar-time.ts';

test.each([
  ['one day', '2026-05-01', undefined, /^Fri, May 1 · All day$/],
  ['one day whose end is the next', '2026-05-01', '2026-05-02', /^Fri, May 1 · All day$/],
  ['several days without the last', '2026-05-01', '2026-05-04', /^Fri, May 1 – Sun, May 3$/],
  ['a day that no calendar has', '2026-13-45', undefined, /All day$/],
])('an event of %s', (_, start, end, text) =>
  expect(formatCalendarTime({ kind: 31_922, start, ...(end && { end }) })).toMatch(text),
);

test('an event of some hours names its day once', () => {
  const start = new Date(2026, 4, 1, 18, 0).getTime() / 1000;
  const times = { kind: 31_923, start: String(start), end: String(start + 5_400) } as const;
  expect(formatCalendarTime(times)).toMatch(/^Fri, May 1, 6:00\sPM – 7:30\sPM$/);
});
