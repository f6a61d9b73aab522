import { expect, test } from 'vitest';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import type { PulseHourStats } from '../records/merge-records.ts';
import { compareValues } from './compare-values.ts';
import { weeklyHeatCells } from './heat-cells.ts';
import { hourlyPoint, type MessagePoint, type PulseInput } from './hour-values.ts';
import { calendarBuckets, periodWindow, type PulsePeriod } from './periods.ts';
import { buildPulseSeries } from './pulse-series.ts';

const HOUR = 3_600;
const DAY = 24 * HOUR;
const secs = (...date: [year: number, month: number, day: number, hour?: number, minute?: number]) =>
  new Date(...date).getTime() / 1000;
/** A Wednesday. */
const NOON = secs(2026, 8, 23, 12);

const stats = (start: number, observed = HOUR, change: Partial<PulseHourStats> = {}): PulseHourStats => ({
  start,
  online: { observed, personSeconds: 300 * 60, peak: 7 },
  voice: { observed, personSeconds: 60 * 60, sharedSeconds: 45 * 60, peak: 3, rooms: 1 },
  members: 40,
  observers: 3,
  ...change,
});
const written = (at: number, author: string, count: number): MessagePoint[] =>
  Array.from({ length: count }, () => ({ author: author as Pubkey, at }));
const inputOf = (...hours: readonly PulseHourStats[]): PulseInput => ({
  hours: new Map(hours.map((one) => [one.start, one])),
  messages: new Map([[NOON, [...written(NOON, 'ann', 30), ...written(NOON, 'ben', 4), ...written(NOON, 'cleo', 2)]]]),
  messageCoverage: { start: NOON - DAY, end: NOON + DAY },
  liveMembers: 41,
});

test.each<[string, number, number, number | undefined]>([
  ['an hour observed completely', HOUR, DAY, 86],
  ['an hour observed incompletely', 3_400, DAY, undefined],
  ['the first four minutes of an hour', 240, 240, undefined],
  ['the first quarter of an hour', 890, 900, 99],
])('hourlyPoint returns the activity of %s', (_, observed, elapsed, value) => {
  const point = hourlyPoint('activity', NOON, NOON + elapsed, inputOf(stats(NOON, observed)));
  expect(point.value).toBe(value);
});

test('the minutes in voice need a complete hour, an average does not', () => {
  const input = inputOf(stats(NOON, 3_000));
  expect(hourlyPoint('minutes', NOON, NOON + DAY, input).value).toBeUndefined();
  expect(hourlyPoint('voice', NOON, NOON + DAY, input).value).toBe(1.2);
  expect(hourlyPoint('members', NOON, NOON + 60, input).value).toBe(41);
  expect(hourlyPoint('members', NOON, NOON + DAY, input).value).toBe(40);
});

test.each([
  [0, 0, 1, { kind: 'percent', value: 0 }],
  [5, 0, 1, { kind: 'new' }],
  [57, 50, 1, { kind: 'percent', value: 14 }],
  [57, 50, 0.9, undefined],
  [undefined, 50, 1, undefined],
])('compareValues compares %s with %s', (value, before, coverage, change) => {
  expect(compareValues({ value, coverage }, { value: before, coverage: 1 })).toEqual(change);
});

test.each<[PulsePeriod, number]>([
  ['day', secs(2026, 8, 22, 13)],
  ['week', secs(2026, 8, 17)],
  ['year', secs(2025, 9, 1)],
])('periodWindow of a %s begins with a full step', (period, start) => {
  expect(periodWindow(period, NOON + 60)).toEqual({ start, end: NOON + 60 });
});

test.each([
  [100, 100],
  // Days that begin at noon: the last one is incomplete, and two are combined.
  [120, 61],
  [500, 72],
  [900, 31],
])('calendarBuckets divides %i days into %i steps', (days, steps) => {
  expect(
    calendarBuckets('all', {
      start: days === 100 ? secs(2026, 0, 1) : NOON,
      end: (days === 100 ? secs(2026, 0, 1) : NOON) + days * DAY,
    }),
  ).toHaveLength(steps);
});

test('a week is compared with the previous one if enough of both is known', () => {
  const hoursOf = (from: number, to: number, people: number) =>
    Array.from({ length: (to - from) / HOUR }, (_, index) =>
      stats(from + index * HOUR, HOUR, { online: { observed: HOUR, personSeconds: people * HOUR, peak: people } }),
    );
  const week = periodWindow('week', NOON).start;
  const before = secs(2026, 8, 10);
  const series = (...hours: readonly PulseHourStats[]) =>
    buildPulseSeries({
      ...inputOf(...hours),
      messages: [],
      metric: 'online',
      period: 'week',
      now: NOON,
      isCompared: true,
    });
  const whole = series(...hoursOf(before, week, 4), ...hoursOf(week, NOON, 5));
  expect(whole).toMatchObject({ value: 5, comparison: { kind: 'percent', value: 25 }, comparisonReason: undefined });
  expect(whole.points.map(({ previous, value }) => [value, previous?.value])).toEqual(
    Array.from({ length: 7 }, () => [5, 4]),
  );
  const short = series(...hoursOf(week + 2 * DAY, NOON, 5));
  expect(short).toMatchObject({ comparisonReason: 'history', range: { start: week + 2 * DAY, end: NOON } });
  // Nobody was online in the first night.
  const late = series(...hoursOf(week + 7 * HOUR, NOON, 5));
  expect(late).toMatchObject({ range: { start: week }, previousRange: { start: before } });
  const patchy = series(...hoursOf(before, before + DAY, 4), ...hoursOf(week, NOON, 5));
  expect(patchy).toMatchObject({ comparison: undefined, comparisonReason: 'coverage' });
});

test('the latest messages count for today, even just after midnight', () => {
  const midnight = secs(2026, 8, 24);
  const now = midnight + 10 * 60;
  const { points } = buildPulseSeries({
    ...inputOf(),
    messages: [...written(midnight - 60, 'ann', 2), ...written(now - 60, 'ben', 3)],
    messageCoverage: { start: midnight - 7 * DAY, end: now },
    metric: 'messages',
    period: 'week',
    now,
    isCompared: false,
  });
  expect(points.slice(-2).map(({ value }) => value)).toEqual([2, 3]);
});

test('weeklyHeatCells divides an hour that begins at half past between two cells', () => {
  const start = secs(2026, 8, 21, 10, 30);
  const point = { start, end: start + HOUR, value: 6, observedSeconds: HOUR };
  const known = (metric: 'messages' | 'online') =>
    weeklyHeatCells([point], metric).filter(({ value }) => value !== undefined);
  expect(known('online')).toEqual([10, 11].map((hour) => ({ weekday: 0, hour, value: 6 })));
  expect(known('messages')).toEqual([10, 11].map((hour) => ({ weekday: 0, hour, value: 3 })));
  expect(weeklyHeatCells([point], 'members')).toEqual([]);
});
